/** The messenger's SDK. On pages of the older client, `corvel.ts` replaces it by the full one in `sdk/`. */
import { hSDK } from "#entities/platform/sdk/index";

Object.assign(globalThis, { hSDK });
