/** Publishes the access to camera and microphone. */
import { isios } from "#entities/platform/lib/device";
import { MRLMediaCs } from "./toolkit/recording";

Object.assign(globalThis, { isios, MRLMediaCs, MRLMedia: new MRLMediaCs() });
