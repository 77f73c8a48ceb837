/** Searches for people in cached results, on the platform, in the home server's directory, and among known profiles. */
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
const MAX_HEX_NAME_LENGTH = 80;
/** The platform asks unresponsive nodes one after the other, which would take minutes. */
const SEARCH_TIMEOUT_MS = 20_000;
const NAMES_TIMEOUT_MS = 5000;
/** For the first results, which should be shown at once. */
const FIRST_NAMES_TIMEOUT_MS = 300;

export interface DirectoryHit {
  user_id: string;
  display_name?: string;
  avatar_url?: string;
}

/** Undefined for a user who has no account of the platform. */
export function parseDirectoryUser({ user_id, display_name, avatar_url }: DirectoryHit): SearchUserRecord | undefined {
  const hexName = accountHexId(user_id).toLowerCase();
  if (hexName.length > MAX_HEX_NAME_LENGTH || !/^([0-9a-f]{2})+$/.test(hexName)) return undefined;
  const address = hexDecodeName(hexName);
  if (!CHAIN_ADDRESS_PATTERN.test(address)) return undefined;
  return { address, name: display_name && display_name !== user_id ? display_name : address, image: avatar_url ?? "" };
}

/** Undefined when the source fails or doesn't answer in time, so that the other sources can still be used. */
async function searchSource(
  source: string,
  search: () => Promise<SearchUserRecord[]>,
): Promise<SearchUserRecord[] | undefined> {
  try {
    return await withTimeout(search(), SEARCH_TIMEOUT_MS, source);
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

const searchPlatform = (query: string, showFirst: Show, isCurrent: () => boolean) =>
  searchSource("platform search", async () => {
    const platform = await loadPlatform();
    const showFirstHits = (hits: SearchUserRecord[]) =>
      void replaceNames(hits, isCurrent, FIRST_NAMES_TIMEOUT_MS).then(showFirst);
    return await replaceNames(await platform.searchUsers(query, showFirstHits), isCurrent);
  });

const searchDirectory = (service: MatrixClientService, query: string, isCurrent: () => boolean) =>
  searchSource("directory search", async () => {
    if (!service.isReady()) return [];
    const { results } = await service.searchUserDirectory(query, DIRECTORY_LIMIT);
    const hits = results.flatMap((hit) => parseDirectoryUser(hit) ?? []);
    return filterPeople(await replaceNames(hits, isCurrent), query);
  });

/**
 * Replaces the names by those on the chain, where each belongs to one account, or by the address. If the chain doesn't
 * answer in time, the names stay as they were found.
 */
async function replaceNames(
  hits: SearchUserRecord[],
  isCurrent: () => boolean,
  timeoutMs = NAMES_TIMEOUT_MS,
): Promise<SearchUserRecord[]> {
  if (!hits.length || !isCurrent()) return hits; // the active account may have changed, and must not store these profiles
  const addresses = hits.map(({ address }) => address);
  const loadNames = async () => {
    const platform = await loadPlatform();
    await platform.loadUsersInfo(addresses);
    return addresses.map((address) => platform.getUserData(address)?.name);
  };
  const foundNames = () => hits.map(({ name }) => name);
  const names = await withTimeout(loadNames(), timeoutMs, "names of people found").catch(foundNames);
  return hits.map((hit, i) => ({ ...hit, name: (names[i] || hit.address).slice(0, MAX_NAME_LENGTH) }));
}

export function filterPeople<Person extends SearchUserRecord>(people: Iterable<Person>, query: string): Person[] {
  const wanted = fold(query);
  return [...people].filter(({ name, address }) => [name, address].some((text) => fold(text).includes(wanted)));
}

/** Each person once, as the first source has them. */
export function mergeHits(...sources: SearchUserRecord[][]): SearchUserRecord[] {
  const merged = new Map<string, SearchUserRecord>();
  for (const hit of sources.flat()) {
    const key = hit.address.toLowerCase();
    if (key && !merged.has(key)) merged.set(key, { address: hit.address, name: hit.name, image: hit.image });
  }
  return [...merged.values()];
}

/**
 * `showFirst` receives the first results, which don't wait for an unresponsive server. `isReachable`: the platform has
 * answered. Only the platform knows all accounts, so without its answer a person may exist though nobody was found.
 */
export async function searchServers(
  service: MatrixClientService,
  query: string,
  showFirst: Show,
  isCurrent = () => true,
): Promise<{ hits: SearchUserRecord[]; isReachable: boolean }> {
  const [platformHits, directoryHits] = await Promise.all([
    searchPlatform(query, showFirst, isCurrent),
    searchDirectory(service, query, isCurrent),
  ]);
  return { hits: [...(platformHits ?? []), ...(directoryHits ?? [])], isReachable: !!platformHits };
}
