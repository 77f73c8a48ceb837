import { isios } from "../src/entities/platform/lib/device.ts";
import { MRLMediaCs } from "./toolkit/recording.ts";

Object.assign(globalThis, { isios, MRLMediaCs, MRLMedia: new MRLMediaCs() });
