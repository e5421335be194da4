// The errors of the kernel, one line each: class, name, number, catalogue text. The message key of a line is
// "NIMOKBErr" + name + "_ERR_" + number; the factory that makes the error is kxErr + name.
#pragma once

// clang-format off
#define NIM_OKB_ERRORS(X) \
  X(Resource, NoMemory,      "0000", "out of memory") \
  X(Resource, DiskFull,      "0001", "disk full") \
  X(Resource, Overflow,      "0002", "capacity exceeded") \
  X(Resource, Underflow,     "0003", "value below its lower limit") \
  X(Internal, Destroyed,     "0004", "model links are inconsistent") \
  X(Internal, InvResult,     "0005", "invalid internal result") \
  X(Input,    InvBasic,      "0006", "invalid basic operation") \
  X(Resource, NoPermission,  "0008", "operation not permitted") \
  X(Resource, NoModule,      "0009", "not available at this level") \
  X(Resource, NoSupport,     "0010", "operation not supported") \
  X(Resource, FileNoOpen,    "0011", "file cannot be opened") \
  X(Resource, FileNoRead,    "0012", "file cannot be read") \
  X(Resource, FileNoWrite,   "0013", "file cannot be written") \
  X(Resource, FileInvAttr,   "0014", "invalid attribute in file") \
  X(Input,    MaxIter,       "0016", "iteration limit reached") \
  X(Input,    InvFormat,     "0017", "invalid format") \
  X(Input,    InvArgument,   "0018", "invalid argument") \
  X(Input,    InvFlag,       "0019", "invalid flag") \
  X(Input,    InvMode,       "0020", "invalid mode") \
  X(Input,    InvName,       "0021", "invalid name") \
  X(Input,    InvString,     "0022", "invalid string") \
  X(Input,    InvVersion,    "0023", "unsupported format version") \
  X(Input,    InvNumber,     "0024", "invalid number") \
  X(Input,    InvLength,     "0025", "invalid length") \
  X(Input,    InvAngle,      "0026", "invalid angle") \
  X(Input,    InvParam,      "0027", "invalid parameter") \
  X(Input,    InvKnot,       "0028", "invalid knot vector") \
  X(Input,    InvEps,        "0029", "invalid epsilon") \
  X(Input,    InvTol,        "0030", "invalid tolerance") \
  X(Input,    InvVector,     "0031", "invalid vector") \
  X(Input,    InvMatrix,     "0032", "invalid matrix") \
  X(Input,    InvPolyln,     "0033", "invalid polyline") \
  X(Input,    InvPolygon,    "0034", "invalid polygon") \
  X(Input,    InvSpType,     "0035", "invalid space type") \
  X(Input,    InvCvType,     "0036", "invalid curve type") \
  X(Input,    InvSfType,     "0037", "invalid surface type") \
  X(Input,    InvCsType,     "0038", "invalid curve set type") \
  X(Input,    InvSsType,     "0039", "invalid surface set type") \
  X(Input,    InvPtData,     "0040", "invalid point data") \
  X(Input,    InvCvData,     "0041", "invalid curve data") \
  X(Input,    InvSfData,     "0042", "invalid surface data") \
  X(Input,    InvPoint,      "0043", "invalid point") \
  X(Input,    InvCurve,      "0044", "invalid curve") \
  X(Input,    InvSurface,    "0045", "invalid surface") \
  X(Input,    InvCvSeq,      "0046", "invalid curve set") \
  X(Input,    InvSfSet,      "0047", "invalid surface set") \
  X(Input,    InvBound,      "0048", "invalid boundary") \
  X(Input,    InvAttr,       "0049", "invalid attribute") \
  X(Input,    InvElem,       "0050", "invalid element") \
  X(Input,    PermElem,      "0051", "element belongs to a model") \
  X(Input,    TempElem,      "0052", "element belongs to no model") \
  X(Input,    DepElem,       "0053", "element has an owner") \
  X(Input,    IndElem,       "0054", "element has no owner") \
  X(Input,    InvWorld,      "0055", "invalid world") \
  X(Input,    InvModel,      "0056", "invalid model") \
  X(Input,    InvLayer,      "0057", "invalid layer") \
  X(Input,    InvGroup,      "0058", "invalid group") \
  X(Input,    InvShell,      "0059", "invalid shell") \
  X(Input,    InvFace,       "0060", "invalid face") \
  X(Input,    InvLoop,       "0061", "invalid loop") \
  X(Input,    InvEdge,       "0062", "invalid edge") \
  X(Input,    InvHalf,       "0063", "invalid half-edge") \
  X(Input,    InvVertex,     "0064", "invalid vertex") \
  X(Input,    NgFace,        "0065", "unsuitable face (Ng)") \
  X(Input,    GsFace,        "0066", "unsuitable face (Gs)") \
  X(Input,    InvFcSet,      "0067", "invalid face set") \
  X(Input,    InvEdSeq,      "0068", "invalid edge sequence") \
  X(Input,    NoIntpl,       "0069", "surface cannot be interpolated") \
  X(Input,    InvEuler,      "0070", "invalid Euler operation") \
  X(Input,    InvHistory,    "0071", "invalid history") \
  X(Input,    NoHistory,     "0072", "model has no history") \
  X(Input,    HstClosed,     "0073", "history is closed") \
  X(Input,    HstOpened,     "0074", "history is open") \
  X(Input,    HstLocked,     "0075", "history is locked") \
  X(Input,    HstRootNode,   "0076", "at the first history node") \
  X(Input,    HstLeafNode,   "0077", "at the last history node") \
  X(Internal, TimeOut,       "0078", "time limit reached") \
  X(Resource, BufferNoRead,  "0079", "buffer cannot be read") \
  X(Resource, BufferNoWrite, "0080", "buffer cannot be written") \
  X(Internal, Assert,        "0081", "internal check failed")
// clang-format on

#define NIM_OKB_KEY(name, number) "NIMOKBErr" #name "_ERR_" number
