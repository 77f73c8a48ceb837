import type { HcryptoUser, MatrixCredentials } from "#entities/chat/types";
import { hexEncodeName } from "#entities/platform/hexName";
import { sha256 } from "@noble/hashes/sha2.js";
import { bytesToHex, utf8ToBytes } from "@noble/hashes/utils.js";
import { deriveEncryptionKeys, type AccountKeys } from "../keys";

/** The password of the home server account is derived from the private key, so it is the same on all devices. */
export function matrixCredentials({ address, privateKey }: AccountKeys): MatrixCredentials {
  return {
    username: hexEncodeName(address).toLowerCase(),
    password: bytesToHex(sha256(sha256(utf8ToBytes(privateKey)))),
    address,
  };
}

export function hcryptoUser({ address, privateKey }: AccountKeys): HcryptoUser {
  const keys = deriveEncryptionKeys(privateKey);
  return {
    userinfo: { id: hexEncodeName(address), keys: keys.map((key) => key.public) },
    private: [...keys],
  };
}
