/** Publishes the classes of the chain's records, and those that display them. */
import * as records from "#entities/platform/records/index";
import * as display from "./display/index";

const { CommentScore, ...classes } = records;
const { addDisplays, ...displayClasses } = display;
addDisplays();

// "СScore" begins with a Cyrillic letter, as in the older client's scripts
Object.assign(globalThis, classes, displayClasses, { СScore: CommentScore });
