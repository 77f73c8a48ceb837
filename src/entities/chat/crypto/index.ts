/** End-to-end encryption: see "Encryption" in ARCHITECTURE.md, and `Hcrypto`. */
export { isCryptoWorkerAvailable } from "./workerPool";
export { encryptedSize } from "./encryptedSize";
export { Hcrypto } from "./hcrypto";
export { HcryptoRoom } from "./hcryptoRoom";
export { isUnencryptedGroup, isUnencryptedRoom } from "./unencryptedGroups";
export { decryptRecord, encryptRecord } from "./encryptedRecords";
export { HCRYPTO_KEY_COUNT } from "./publishedKeys";
export { cryptoTrace } from "./trace";
export type { MemberKeys } from "./types";
