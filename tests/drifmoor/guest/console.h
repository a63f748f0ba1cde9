// What the game asks about the console it runs on.
#pragma once

// Reports the answers.
void AskAboutConsole();
