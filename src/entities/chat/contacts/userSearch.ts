/** Searches people in four places: earlier answers, the platform, the home server's directory, and whom we know. */
import { loadPlatform, type SearchUserRecord } from "#entities/platform/index";
import { getChatDb, isChatDbReady } from "#entities/chat/kit/index";
import type { MatrixClientService } from "#entities/chat/matrix/index";
import { CHAIN_ADDRESS_PATTERN } from "#entities/platform/chainAddress";
import { accountHexId } from "#entities/chat/identifiers";
import { fold } from "#shared/lib/text/format";
import { hexDecodeName } from "#entities/platform/hexName";
import { MAX_NAME_LENGTH } from "#entities/platform/maxNameLength";
import { withTimeout } from "#shared/lib/async/timeout";

const DIRECTORY_LIMIT = 20;
const MAX_HEX_NAME = 80;
/** The platform asks one silent node after another, which takes minutes. */
const PATIENCE_MS = 20_000;
const NAMES_MS = 5000;
/** For what is shown first. */
const FIRST_NAMES_MS = 300;

export interface DirectoryHit {
  user_id: string;
  display_name?: string;
  avatar_url?: string;
}

/** Nothing for a user who is no account of the platform. */
export function parseDirectoryUser({ user_id, display_name, avatar_url }: DirectoryHit): SearchUserRecord | undefined {
  const hexName = accountHexId(user_id).toLowerCase();
  if (hexName.length > MAX_HEX_NAME || !/^([0-9a-f]{2})+$/.test(hexName)) return undefined;
  const address = hexDecodeName(hexName);
  if (!CHAIN_ADDRESS_PATTERN.test(address)) return undefined;
  return { address, name: display_name && display_name !== user_id ? display_name : address, image: avatar_url ?? "" };
}

/** A source that fails or stays silent gives nothing, and the others still count. */
async function tryToFind(
  source: string,
  search: () => Promise<SearchUserRecord[]>,
): Promise<SearchUserRecord[] | undefined> {
  try {
    return await withTimeout(search(), PATIENCE_MS, source);
  } catch (error) {
    console.warn(`[useContacts] ${source} failed:`, error);
    return undefined;
  }
}

export async function searchCached(query: string): Promise<SearchUserRecord[]> {
  return (isChatDbReady() && (await getChatDb().searchCache.get<SearchUserRecord[]>(query))) || [];
}

export async function cacheResults(query: string, found: SearchUserRecord[]): Promise<void> {
  if (found.length && isChatDbReady()) await getChatDb().searchCache.put(query, found);
}

type Show = (found: SearchUserRecord[]) => void;

const searchPlatform = (query: string, showFirst: Show, isWanted: () => boolean) =>
  tryToFind("platform search", async () => {
    const platform = await loadPlatform();
    const nameFirst = (hits: SearchUserRecord[]) => namedByChain(hits, isWanted, FIRST_NAMES_MS).then(showFirst);
    return await namedByChain(await platform.searchUsers(query, (first) => void nameFirst(first)), isWanted);
  });

const searchDirectory = (service: MatrixClientService, query: string, isWanted: () => boolean) =>
  tryToFind("directory search", async () => {
    if (!service.isReady()) return [];
    const { results } = await service.searchUserDirectory(query, DIRECTORY_LIMIT);
    const hits = results.flatMap((hit) => parseDirectoryUser(hit) ?? []);
    return filterPeople(await namedByChain(hits, isWanted), query);
  });

/**
 * As long as the chain can be asked, people are called as they are there, where a name belongs to one account, or by
 * their address.
 */
async function namedByChain(
  hits: SearchUserRecord[],
  isWanted: () => boolean,
  patienceMs = NAMES_MS,
): Promise<SearchUserRecord[]> {
  if (!hits.length || !isWanted()) return hits; // what is asked now is kept for the account that is active now
  const addresses = hits.map(({ address }) => address);
  const askChain = async () => {
    const platform = await loadPlatform();
    await platform.loadUsersInfo(addresses);
    return addresses.map((address) => platform.getUserData(address)?.name);
  };
  const asFound = () => hits.map(({ name }) => name);
  const names = await withTimeout(askChain(), patienceMs, "names of people found").catch(asFound);
  return hits.map((hit, i) => ({ ...hit, name: (names[i] || hit.address).slice(0, MAX_NAME_LENGTH) }));
}

export function filterPeople<Person extends SearchUserRecord>(people: Iterable<Person>, query: string): Person[] {
  const wanted = fold(query);
  return [...people].filter(({ name, address }) => [name, address].some((text) => fold(text).includes(wanted)));
}

/** Each person once, in the form of the first source that has them. */
export function mergeHits(...sources: SearchUserRecord[][]): SearchUserRecord[] {
  const merged = new Map<string, SearchUserRecord>();
  for (const hit of sources.flat()) {
    const key = hit.address.toLowerCase();
    if (key && !merged.has(key)) merged.set(key, { address: hit.address, name: hit.name, image: hit.image });
  }
  return [...merged.values()];
}

/**
 * `showFirst` gets what a silent server must not hold up. `isReachable`: the platform has answered. It alone knows everybody, so
 * without it nobody is called missing.
 */
export async function searchServers(
  service: MatrixClientService,
  query: string,
  showFirst: Show,
  isWanted = () => true,
): Promise<{ hits: SearchUserRecord[]; isReachable: boolean }> {
  const [people, neighbours] = await Promise.all([
    searchPlatform(query, showFirst, isWanted),
    searchDirectory(service, query, isWanted),
  ]);
  return { hits: [...(people ?? []), ...(neighbours ?? [])], isReachable: !!people };
}
