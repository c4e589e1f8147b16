const GO_ON = /^(请?(继续|继续任务|接着做)吧?|continue|go on)[。.!！]?$/i;

/** Whether a message only asks to go on with what was paused or cut off. */
export const asksToGoOn = (text: string): boolean => GO_ON.test(text.trim());
