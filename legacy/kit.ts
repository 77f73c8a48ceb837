import * as records from "#entities/platform/records/index";
import * as display from "./display/index";

const { CommentScore, ...classes } = records;
const { addDisplays, ...displayClasses } = display;
addDisplays();

// "СScore" begins with a Cyrillic letter: the old scripts know it so
Object.assign(globalThis, classes, displayClasses, { СScore: CommentScore });
