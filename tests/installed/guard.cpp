// A host's own guard beside objects whose destructors may raise, as the kernel's do. Without the options that
// the kernel's target passes on, g++ 12 at -O2 loses what the guard restores, and this program answers 7.
int state;

[[gnu::noinline]] void Fail(bool fails) {
  asm volatile("" : "+r"(fails));
  if (fails) throw 1;
}

struct Guard {
  Guard() { state = 7; }
  ~Guard() { state = old; }
  int old = state;
};
struct Raising {
  ~Raising() noexcept(false) { Fail(false); }
};
struct Result {
  ~Result() { Fail(false); }
};

[[gnu::noinline]] Result Make() {
  Fail(true);
  return {};
}
[[gnu::noinline]] Result Guarded() {
  Guard guard;
  Raising a, b, c;
  return Make();
}

int main() {
  try {
    Guarded();
  } catch (int) {
  }
  return state;
}
