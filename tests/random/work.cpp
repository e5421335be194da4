// A user draws on a part, erases, divides, moves, undoes and saves. Whatever he does: a stroke adds or takes
// away its own lines and nothing else, the faces keep their area, and a part that was saved and opened shows
// the same, and takes the same strokes, as the part that was built.
#include "../../examples/part.h"
#include "hand.h"
#include "history/kxHstOp.h"
#include "support/mesh_check.h"
#include "support/scratch_folder.h"

namespace {

using namespace judge;

// The shapes.

kxShell* Drawing() {  // a rectangle with a circle that a leader ties to it
  // Each curve is a chain of its own, and they join where their ends coincide: the leader runs
  // from the corner (18, 9) to (18, 14), where the circle of radius 3 about (15, 14) starts.
  kxArray<kxBound> lines;
  const kxVector corners[] = {{2, 2, 0}, {18, 2, 0}, {18, 9, 0}, {2, 9, 0}};
  const auto add = [&](const kxCurve& curve) { lines.Insert(test::Chain({curve}), -1); };
  for (int i = 0; i < 4; ++i) add(part::Straight(corners[i], corners[(i + 1) % 4]));
  add(part::Straight(corners[2], {18, 14, 0}));
  add(test::Exact(test::Arc({18, 14, 0}, {15, 14, 0}, {0, 0, 1}, 2 * test::pi)));
  return kx_World->CsOp()->Generate(lines, 1e-5, kxCsAll, nullptr)[0]->CsShl();
}

struct Part {
  const char* name;
  Canvas canvas;
  kxShell* shell;
  bool isSolid = false;
};

Part RandomPart(Random& random) {
  const Canvas block = {20, 20, 20}, top = {part::length, part::width, 0, part::TopSurface()},
               sketch = {20, 20, 0, {}, true};
  switch (random.Below(5)) {
    case 0:
      return {"block", block, test::Box({}, {20, 20, 20}), true};
    case 1:
      return {"part", top, part::Make(), true};
    case 2:
      return {"sheet", top, test::Sheet(top.surface)};
    case 3:
      return {"outline", sketch, test::Wire(test::Rectangle(0, 0, 20, 20), {0, 1, 2, 3, 0, -1})};
    default:
      return {"drawing", sketch, Drawing()};
  }
}

// The judge.

constexpr char faceName[] = "F*Name";

// What a user sees of a part.
struct Shown {
  // A stroke of three edges on layer 7 adds 21 to the sum, so a wrong layer shows without pairing
  // old edges with new ones.
  long edges = 0, layers = 0;  // the sum of the numbers of the edges' layers
  double length = 0, area = 0;
  bool isWhole = true;  // all faces could be measured, and have their names

  explicit Shown(const kxModel* model) {
    for (const kxEdge* edge : Edges(model)) {
      ++edges;
      layers += NumberOn(edge, layerName);
      length += Length(edge);
    }
    for (const kxShell* shell : model->AllShl()) {
      double own = 0;
      // The call stands before isWhole, so that a shell is measured even after another one failed.
      if (shell->ShlSs()) isWhole = shell->SfArea(kxTsFull, 32, 0.05, kxMatrix(), &own) && isWhole;
      area += own;
      // Strokes label edges but no faces, so a face that is split off has to inherit its name.
      for (const kxFace* face = shell->TopFc(); face; face = face->NextFc())
        isWhole = isWhole && (!face->FcSf() || IsSlit(face) || NumberOn(face, faceName));
    }
  }
  void Add(int count, double more, int layer) { edges += count, length += more, layers += count * layer; }

  // The areas are compared with <=, as a part without measured faces has 0 on both sides, and 0 <
  // 0 would fail.
  bool IsLike(const Shown& other) const {
    return edges == other.edges && layers == other.layers && isWhole == other.isWhole &&
           std::abs(length - other.length) < 1e-3 + 1e-5 * length &&
           std::abs(area - other.area) <= 2e-3 * area;
  }
  std::string Text() const {
    char text[120];
    std::snprintf(text, sizeof text, "%ld edges of %.3f on layers %ld and faces of %.3f%s", edges, length,
                  layers, area, isWhole ? "" : ", but not all");
    return text;
  }
};

// What is open of a solid's mesh.
std::string GapsIn(const kxShell* shell) {
  test::Soup soup;
  for (const kxFace* face = shell->TopFc(); face; face = face->NextFc())
    soup.Add(face->FcSf()->Drawn(kxTrue, kxTriTriangle, kxExtNormal, kxTsFull, 32, 0.05, -2));
  return soup.Fault({.border = 0, .usesSidesOnce = false, .weld = 1e-4, .flipped = 1});
}

// What a stroke should make of it, with new lines on a new layer.
Shown After(Shown shown, const Canvas& canvas, const kxModel* model, const Stroke& stroke, int layer) {
  // Must run before the stroke is drawn, as it looks up what lies at path[0] until then.
  const Path& path = stroke.path;
  const kxEdge* const edge = EdgeAt(canvas, model, path[0]);
  const kxHalf* const tip =
      stroke.kind == Stroke::circle ? nullptr : VertexAt(canvas, model, path[0])->VxHf();
  switch (stroke.kind) {
    case Stroke::circle:
      // The edge that ties the circle to the border while it is drawn is gone in the end, so one
      // edge is added.
      shown.Add(1, canvas.Circle(path[0], stroke.radius).Length(0, 1), layer);
      break;
    case Stroke::again:
      shown.Add(1, Length(edge), layer);
      break;
    case Stroke::divide:
      // Together the two parts are as long as before, and both are on the old layer.
      shown.Add(1, 0, NumberOn(edge, layerName));
      break;
    case Stroke::undivide:
      shown.Add(-1, 0, NumberOn(tip->HfEd(), layerName));
      break;
    case Stroke::erase:
      shown.Add(-1, -Length(edge), NumberOn(edge, layerName));
      break;
    case Stroke::move: {
      // The next half starts at the other end of the line, which stays. If the loose end was 3
      // away from there and is now 5 away, the length grows by 2.
      const kxVector other = Place(tip->NextHf()->HfVx());
      shown.Add(0, (path[1] - other).Length() - (path[0] - other).Length(), 0);
      break;
    }
    default:
      for (std::size_t i = 1; i < path.size(); ++i) {
        const kxCurve line = canvas.Line(path[i - 1], path[i]);
        shown.Add(1, line.CvData() ? line.Length(0, 1) : (path[i] - path[i - 1]).Length(), layer);
      }
  }
  return shown;
}

// Hosts keep the IDs of a document beside it.
void CompareIDs(const kxModel* saved, const kxModel* opened) {
  // Needs both models alive, and the IDs as the save left them. Of an edge's vertices, the one
  // where its left half starts is compared.
  for (const kxEdge* edge : Edges(saved)) {
    const kxVertex* const start = edge->LfHf()->HfVx();
    const kxEdge* const sameEdge = opened->FindEd(edge->ElID());
    const kxVertex* const sameStart = opened->FindVx(start->ElID());
    Demand(sameEdge && Middle(sameEdge).IsSame(Middle(edge), 1e-3), "an edge has another ID in the file");
    Demand(sameStart && Place(sameStart).IsSame(Place(start), 1e-3), "a vertex has another ID in the file");
  }
}

// The loop.

kxModel* SavedAsText(kxModel* model, const std::string& path) {
  kxBool text, order, history = kxFalse;
  Euler()->WrMdl(model, path.c_str(), kxTrue, kxTrue, kxFalse);
  return Euler()->RdMdl(path.c_str(), &text, &order, &history);
}
kxModel* Saved(kxModel* model, const std::string& path) {  // renumbers the model
  NIMOKBModelImp writer, reader;
  writer.SetkxModel(model);
  Demand(writer.Write(path.c_str()) == 0, "a save is refused");
  Demand(reader.Read((path + ".r4zum").c_str(), nullptr) == 0, "a saved file can't be opened");
  return reader.GetkxModel();
}

// Keeps one part in two models: built_ lives through the whole session, while opened_ is replaced
// at each save by what was read back. Both get the same strokes, undos and redos, and after each
// of these both must show the state that After predicts and states_ remembers.
class Session {
 public:
  Session(Random& random, Figures& figures) : random_(random), figures_(figures) {
    Euler()->ChgTol(other_, 0.1);
    // Made current first, as the parts are built without naming a model.
    Euler()->ChgMdl(built_);
    part_ = RandomPart(random);
    test::Body({part_.shell});
    // Labels come before the history and the copy, so that undo doesn't take them away and both
    // models start with them.
    for (kxFace* face = part_.shell->TopFc(); face; face = face->NextFc()) Label(face, faceName, 1);
    for (kxEdge* edge : Edges(built_)) Label(edge, layerName, 1);
    Euler()->SetHst(built_);
    opened_ = Euler()->CpyMdl(built_);
    states_ = {Shown(built_)};
  }
  // A destructor is noexcept by default, and an error raised by DelMdl would then end the program
  // instead of reaching judge::Run.
  ~Session() noexcept(false) {
    for (kxModel* const model : {built_, opened_, other_}) Euler()->DelMdl(model, nullptr);
  }

  void Run() {
    Save();
    for (int i = 0; i < 200 && states_.back().edges > 0; ++i) {  // a sketch may be erased
      // Of 50 turns, one saves, one undoes and 48 draw on average. Layer 1 belongs to the first
      // edges, so strokes start at 2.
      const int what = random_.Below(50);
      what == 0 ? Save() : what == 1 ? GoBackAndForth() : Draw(i + 2);
      if (part_.isSolid && random_.OneIn(5)) LookAtMesh();
    }
  }

 private:
  void Save() {
    const bool isText = random_.OneIn(2);
    did_ = isText ? "a save as text" : "a save";
    if (random_.OneIn(2)) Euler()->ChgMdl(other_);
    const std::string path = folder_ / "model";
    kxModel* const back = isText ? SavedAsText(opened_, path) : Saved(opened_, path);
    CompareIDs(opened_, back);
    // The member gets the new model before the old one goes, so the destructor won't delete the
    // old one again.
    Euler()->DelMdl(std::exchange(opened_, back), nullptr);
    if (!opened_->LcHst()) Euler()->SetHst(opened_);
    // Earlier states are dropped, so that GoBackAndForth stays within what both models can undo.
    states_ = {states_.back()};
    Compare(states_[0]);
    ++figures_["saves"];
  }

  void GoBackAndForth() {
    // back stays below the number of states, and forth doesn't exceed back. With five states, 3
    // back and 1 forth lead from index 4 to 1 and on to 2, and three states remain.
    const int back = random_.Below(static_cast<int>(states_.size())), forth = random_.Below(back + 1);
    std::size_t at = states_.size() - 1;
    did_ = "undo";
    for (int i = 0; i < back; ++i) {
      OnBoth([](kxModel* model) { kx_World->HstOp()->LcUndo(model); });
      Compare(states_[--at]);
    }
    did_ = "redo";
    for (int i = 0; i < forth; ++i) {
      OnBoth([](kxModel* model) { kx_World->HstOp()->LcRedo(model); });
      Compare(states_[++at]);
    }
    // This can't grow the list; the second argument is there because Shown has no default
    // constructor.
    states_.resize(at + 1, states_[0]);
    figures_["undone"] += back;
  }

  void LookAtMesh() {
    OnBoth([&](const kxModel* model) {
      const std::string gaps = GapsIn(model->AllShl()[0]);
      if (!gaps.empty()) throw Finding(On(model) + did_ + " leaves a mesh with " + gaps);
    });
    ++figures_["meshes"];
  }

  void Draw(int layer) {
    const std::optional<Stroke> stroke = Choose(random_, part_.canvas, built_, opened_, cuts_);
    if (!stroke) return;
    did_ = Name(*stroke);
    // Based on the last wanted state, not on a measured one, so that small errors can't add up
    // unseen.
    const Shown wanted = After(states_.back(), part_.canvas, built_, *stroke, layer);
    OnBoth([&](kxModel* model) {
      // Opening and closing make the stroke and its labels one step for undo. The Pen makes its
      // model current again, which Save or Compare may have changed to other_.
      kx_World->HstOp()->LcOpen(model, kxTrue, 0);
      Pen(part_.canvas, model).Draw(*stroke);
      // This goes over the old edges too; the wanted sum holds only if Label leaves a number that
      // is there.
      for (kxEdge* edge : Edges(model)) Label(edge, layerName, layer);
      kx_World->HstOp()->LcClose(model, nullptr);
    });
    if (stroke->kind == Stroke::divide) cuts_.push_back(stroke->path[0]);
    Compare(wanted);
    states_.push_back(wanted);
    ++figures_["strokes"];
  }

  // Takes the built model first. A kernel error becomes a Finding that names the model and the
  // last action; a Finding from the work itself passes through.
  template <class Work>
  void OnBoth(Work work) {
    for (kxModel* const model : {built_, opened_}) {
      try {
        work(model);
      } catch (const NIMError& error) {
        throw Finding(On(model) + did_ + " raises " + judge::Text(error));
      }
    }
  }
  void Compare(const Shown& wanted) {  // often while the host shows another document
    // What is measured must depend on the model that is asked, not on the current one and its
    // tolerance.
    if (random_.OneIn(2)) Euler()->ChgMdl(other_);
    OnBoth([&](const kxModel* model) {
      const Shown now(model);
      if (!now.IsLike(wanted))
        throw Finding(On(model) + did_ + " leaves " + now.Text() + ", not " + wanted.Text());
    });
  }
  std::string On(const kxModel* model) const {
    return std::string("on the ") + (model == built_ ? "built " : "opened ") + part_.name + ", ";
  }

  Random& random_;
  Figures& figures_;
  Part part_;
  const ScratchFolder folder_;
  kxModel* const built_ = Euler()->GenMdl(kxMdlPlain);
  kxModel* opened_ = nullptr;
  kxModel* const other_ = Euler()->GenMdl(kxMdlPlain);  // another document, with a coarse tolerance
  std::vector<Shown> states_;                           // since the last save
  Path cuts_;                                           // where lines were divided
  std::string did_;
};

}  // namespace

int main(int argc, char** argv) {
  return judge::Run(argc, argv, "work", 200,
                    [](Random& random, Figures& figures) { Session(random, figures).Run(); });
}
