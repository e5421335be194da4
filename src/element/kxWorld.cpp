class kxWorld;

kxWorld* kx_World = nullptr;
