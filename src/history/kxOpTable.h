// The operations that a history logs, one row each. Row Mev stands for the record class kxOpLMev, its logger
// kxHistory::HMev, its replay entry kxBasic::IMev and its keyword "MEV    ", all with the fields of the row.
// Include this file after defining
//
//   KX_OPERATION(Name, code, undo, merges, fields...)
//
//   code    0xGKNN: G group of operations, K 1 and 2 for the two of a pair and else 0, NN number
//   undo    the operation that takes it back, with its arguments
//   merges  1: the record may be read into a model that holds other elements; its IDs then move above theirs
//
// PAIR gives two operations that take each other back with the same fields, in the order (first, second).
// A new row goes last: the order fixes where a keyword is found.

#define PAIR(First, Second, code, firstMerges, secondMerges, ...)                    \
  KX_OPERATION(First, code, Second(KX_NAMES(__VA_ARGS__)), firstMerges, __VA_ARGS__) \
  KX_OPERATION(Second, code ^ 0x300, First(KX_NAMES(__VA_ARGS__)), secondMerges, __VA_ARGS__)

// clang-format off

// Marks and attributes. A mark number is positive, -1 for a removed mark, 0 for none.
KX_OPERATION(Nop, 0x0000, Nop(markNo), 1, (Int, markNo))
PAIR(SetAt, DelAt, 0x0101, 1, 0, (Elem, elID), (ElType, elType), (Attr, atData))
KX_OPERATION(ChgAt, 0x0002, ChgAt(elID, elType, atName, atIndex, -atDelta, atOld, atNew), 0,
             (Elem, elID), (ElType, elType), (Name, atName), (Int, atIndex), (Int, atDelta), (Attr, atNew), (Attr, atOld))
KX_OPERATION(SetMax, 0x0003, SetMax(maxIDs), 1, (Maxima, maxIDs))

// Topology: the given halves come first, then what the first of the pair makes or kills; left and right
// are the halves of the edge ed.
PAIR(Mvfs,  Kvfs,  0x1100, 1, 0, (Hf, hf), (Shl, shl), (Fc, fc), (Lp, lp), (Vx, vx))
PAIR(Mev,   Kev,   0x1101, 1, 0, (Hf, hf1), (Hf, right), (Hf, left), (Ed, ed), (Vx, vx))
PAIR(Mve,   Kve,   0x1102, 0, 0, (Hf, hf1), (Hf, right), (Hf, left), (Ed, ed), (Vx, vx))
PAIR(Svme,  Jvke,  0x1103, 0, 0, (Hf, hf1), (Hf, hf2), (Hf, right), (Hf, left), (Ed, ed), (Vx, vx))
PAIR(Mef,   Kef,   0x1104, 1, 0, (Hf, hf1), (Hf, hf2), (Hf, left), (Hf, right), (Fc, fc), (Lp, lp), (Ed, ed))
PAIR(Kemr,  Mekr,  0x1105, 0, 1, (Hf, hf1), (Hf, hf2), (Hf, left), (Hf, right), (Lp, lp), (Ed, ed))
PAIR(Kfmrh, Mfkrh, 0x1106, 1, 0, (Fc, fc1), (Lp, lp), (Fc, fc2))
KX_OPERATION(RingMv, 0x1007, RingMv(lp2, fc2, lp1, fc1, outer), 1, (Lp, lp1), (Fc, fc1), (Lp, lp2), (Fc, fc2), (Flag, outer))
KX_OPERATION(XchgHf, 0x1008, XchgHf(ed), 1, (Ed, ed))

// Geometry: made in the model, sharing the data of another handle, tied to topology.
PAIR(Msf,  Ksf,  0x2100, 1, 0, (Sf, sf), (Sd, sd), (Surface, surface))
PAIR(Mcv,  Kcv,  0x2101, 1, 0, (Cv, cv), (Cd, cd), (Curve, curve))
PAIR(Mpt,  Kpt,  0x2102, 1, 0, (Pt, pt), (Pd, pd), (Point, point))
PAIR(Csf,  Usf,  0x2103, 1, 1, (Sf, sf1), (Sf, sf2), (Flag, rev))
PAIR(Ccv,  Ucv,  0x2104, 1, 1, (Cv, cv1), (Cv, cv2), (Flag, rev))
PAIR(Cpt,  Upt,  0x2105, 1, 1, (Pt, pt1), (Pt, pt2))
PAIR(Tsf3, Dsf3, 0x2108, 1, 0, (Fc, fc), (Sf, sf))
PAIR(Tcv3, Dcv3, 0x2109, 1, 0, (Ed, ed), (Cv, cv))
PAIR(Tpt3, Dpt3, 0x210b, 1, 0, (Vx, vx), (Pt, pt))

// Surface and curve sets: made, tied to a shell, given a type.
PAIR(Mss,   Kss,   0x2110, 1, 0, (Ss, ss))
PAIR(Mcs,   Kcs,   0x2111, 1, 0, (Cs, cs))
PAIR(Tss,   Dss,   0x2112, 1, 0, (Shl, shl), (Ss, ss))
PAIR(Tcs,   Dcs,   0x2113, 1, 0, (Shl, shl), (Cs, cs))
PAIR(Ttyss, Dtyss, 0x2114, 1, 0, (Ss, ss), (SsType, ssType))
PAIR(Ttycs, Dtycs, 0x2115, 1, 0, (Cs, cs), (CsType, csType))

// Shells: transformed, split off at a face and merged, copied.
KX_OPERATION(MvShl,  0x3000, MvShl(shl, -move), 0, (Shl, shl), (Vector, move))
KX_OPERATION(RotShl, 0x3001, RotShl(shl, axisPt, axisDir, -angle), 0, (Shl, shl), (Vector, axisPt), (Vector, axisDir), (Double, angle))
KX_OPERATION(SclShl, 0x3002, SclShl(shl, center, 1 / factor), 0, (Shl, shl), (Vector, center), (Factor, factor))
KX_OPERATION(MirShl, 0x3003, MirShl(shl, planePt, planeNrm), 0, (Shl, shl), (Vector, planePt), (Vector, planeNrm))
KX_OPERATION(NegShl, 0x3004, NegShl(shl), 0, (Shl, shl))
KX_OPERATION(TrsShl, 0x3005, TrsShl(shl, Inverse(mat)), 0, (Shl, shl), (Matrix, mat))
PAIR(SepShl, MrgShl, 0x3106, 0, 1, (Fc, fc), (Shl, shl1), (Shl, shl2))
PAIR(CpyShl, UniShl, 0x3107, 0, 0, (Shl, shl1), (Shl, shl2))

// Heads of rings and lists; with relink the two elements also change places in the ring.
KX_OPERATION(MrkGrp,  0x4000, MrkGrp(markOld, markNew),        1, (Grp, markNew), (Grp, markOld))
KX_OPERATION(MrkShl,  0x4001, MrkShl(markOld, markNew),        1, (Shl, markNew), (Shl, markOld))
KX_OPERATION(MrkFc,   0x4002, MrkFc(markOld, markNew, relink), 1, (Fc, markNew), (Fc, markOld), (Flag, relink))
KX_OPERATION(MrkEd,   0x4003, MrkEd(markOld, markNew, relink), 1, (Ed, markNew), (Ed, markOld), (Flag, relink))
KX_OPERATION(MrkVx,   0x4004, MrkVx(markOld, markNew, relink), 1, (Vx, markNew), (Vx, markOld), (Flag, relink))
KX_OPERATION(MrkLp,   0x4005, MrkLp(markOld, markNew),         1, (Lp, markNew), (Lp, markOld))
KX_OPERATION(MrkHfLp, 0x4006, MrkHfLp(markOld, markNew),       1, (Hf, markNew), (Hf, markOld))
KX_OPERATION(MrkHfVx, 0x4007, MrkHfVx(markOld, markNew),       1, (Hf, markNew), (Hf, markOld))
KX_OPERATION(MrkSd,   0x400d, MrkSd(markOld, markNew),         1, (Sf, markNew), (Sf, markOld))
KX_OPERATION(MrkCd,   0x400e, MrkCd(markOld, markNew),         1, (Cv, markNew), (Cv, markOld))
KX_OPERATION(MrkPd,   0x400f, MrkPd(markOld, markNew),         1, (Pt, markNew), (Pt, markOld))

// Groups. A member goes in before the given one, or at the end.
PAIR(GenGrp, DelGrp, 0x5100, 1, 0, (Grp, grp))
PAIR(AddGrp, RelGrp, 0x5101, 1, 0, (Grp, grp), (Grp, child), (NextGrp, before))
PAIR(AddShl, RelShl, 0x5102, 1, 0, (Grp, grp), (Shl, shl), (NextShl, before))
KX_OPERATION(TrsGrp, 0x5003, TrsGrp(grp, Inverse(mat)), 1, (Grp, grp), (Matrix, mat))

// clang-format on

#undef PAIR
#undef KX_OPERATION
