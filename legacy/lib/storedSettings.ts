/** Settings of the site's pages in local storage: an object for each page, and one for all pages. */
interface Site {
  options: { localStoragePrefix: string };
  /** The site's pages. */
  map?: Record<string, { uri?: string }>;
}
type Section = string | number | boolean;
type Table = Record<string, unknown>;

const GENERAL = "general";

/** Older pages call this with `new`. Each change reads the stored object first, since other tabs may have changed it. */
export function settingsLocalstorage({ options: { localStoragePrefix: prefix }, map = {} }: Site) {
  const keyOf = (section?: Section) => prefix + (Number(section || 0) === 0 ? GENERAL : section);

  function read(section?: Section): Table {
    try {
      return { ...JSON.parse(localStorage.getItem(keyOf(section)) || "{}") };
    } catch (error) {
      console.warn("[settings] not read:", error);
      return {};
    }
  }
  /** Returns null if the storage is full or blocked. */
  function write(section: Section, table: unknown): true | null {
    try {
      if (table) localStorage.setItem(keyOf(section), JSON.stringify(table));
      return true;
    } catch (error) {
      console.warn("[settings] not stored:", error);
      return null;
    }
  }

  const self = {
    prefix,
    get(section?: Section, name?: string): unknown {
      const table = read(section);
      if (!name) return table;
      return Object.hasOwn(table, name) ? table[name] : undefined;
    },
    set: (section: Section, name: string | null | undefined, value: unknown) =>
      write(section, name ? { ...read(section), [name]: value } : value),
    /** Sets all existing settings of the section to the same value. */
    setAll(section: Section, value: unknown) {
      const names = Object.keys(read(section));
      return write(section, names.length ? Object.fromEntries(names.map((name) => [name, value])) : null);
    },
    delete(section: Section, name?: string) {
      if (!name) return self;
      const { [name]: _removed, ...rest } = read(section);
      write(section, rest);
      return self;
    },
    /** Removes only the keys of pages, since other keys may start with the same prefix. */
    clear(): void {
      for (const section of [GENERAL, ...Object.values(map).map(({ uri }) => uri)])
        localStorage.removeItem(keyOf(section));
    },
  };
  return self;
}
