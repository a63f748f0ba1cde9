// Kelvane, the game that `oxbarrow` plays.
//
// It lies in an archive: a program that defines kGame itself has that one in its link before, and
// this file stays out.
#include "memory/game_addresses.h"

constexpr GameAddresses kGame{
    .discCode = 0x5158374E,  // "QX7N"
    .discTail = 0x32340000,  // "24", disc 0, version 0

    .smallData = 0x806801C0,
    .smallData2 = 0x806869C0,
    .entry = 0x80006320,
    .endOfExecutable = 0x8069C3C0,

    .mainThread = 0x8060B418,
    .fallbackOsContext = 0x8060B830,
    .readyQueues = {0x8067E4F8},
    .contextLoadRoutine = 0x804E01C4,
    .savedSelection = 0x804E6CD4,

    .handlerTable = {0x8067E4D0},
    .ipcClientReady = {0x8067E848},
    .ipcHandler = 0x805041B0,
    .dspHandler = 0x804C5514,
    .aidHandler = 0x804BEAB0,
    .ipcWorkers = {0x80679C50},
    .ipcQueueHead = {0x8060FE10},
    .ipcQueueTail = {0x8060FE14},
    .dspTask = {0x8067E294},
    .aidCallback = {0x8067E130},

    .alarmQueueHead = {0x8067E470},
    .alarmQueueTail = {0x8067E474},
    .insertAlarmRoutine = 0x804DE9A0,
    .decrementerCallback = 0x804DEDFC,

    .nextFrameBuffer = {0x8067E710},
    .retraceCount = {0x8067E754},
    .drawDoneFlag = 0x8067E3E0,
    .breakpointCallback = {0x8067E3C4},
    .frameState = {0x8067DECC},
    .createSceneRenderer = 0x8023BD38,

    .remoteControlBlock = {0x8060C630},
    .pointerObject = {0x8067DC18},
    .stage = {0x8067DC0C},
    .tuning = {0x8067D784},
    .tuningSelection = {0x8067D788},
};
