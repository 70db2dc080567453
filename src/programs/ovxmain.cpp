#include "core/program_start.h"
#include "server/desktop.h"
#include "server/nt_main_app.h"

int main(int count, char** arguments) {
    ovx::HeadlessDesktop desktop;
    return ovx::NTMainApp(ovx::joinArguments(count, arguments), desktop).runLifeCycle();
}
