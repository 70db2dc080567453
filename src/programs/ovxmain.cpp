#include "core/jobs/program_start.h"
#include "platform/system.h"
#include "remoteadmin/ra_server.h"
#include "server/nt_main_app.h"

int main(int count, char** arguments) {
    if (!ovx::platform::enterProgramFolder()) return 1;
    ovx::platform::ignoreBrokenPipes();
    ovx::platform::keepNewFilesPrivate();
    return ovx::NTMainApp(ovx::joinArguments(count, arguments), ovx::RAServer::create).runLifeCycle();
}
