import { asRecord, readText, readTexts } from "./nodeFields";

export interface SearchUserRecord {
  address: string;
  name: string;
  image: string;
}

/** Reads a node's answer to a user search. Invalid entries are skipped. */
export function mapSearchUserRecords(answer: unknown): SearchUserRecord[] {
  if (!Array.isArray(answer)) return [];
  return answer
    .map(asRecord)
    .map(({ address, name, i, image }) => ({
      address: readText(address),
      name: readText(name, decodeURI),
      image: readTexts([i, image]).find(Boolean) ?? "",
    }))
    .filter((user) => user.address);
}
