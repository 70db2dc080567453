#include "core/jobs/program_start.h"
#include "loader/nt_loader_app.h"
#include "platform/system.h"

int main(int count, char** arguments) {
    if (!ovx::platform::enterProgramFolder()) return 1;
    ovx::platform::ignoreBrokenPipes();
    ovx::platform::keepNewFilesPrivate();
    return ovx::NTLoaderApp(ovx::joinArguments(count, arguments)).runLifeCycle();
}
