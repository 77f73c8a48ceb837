/** Topics by which people narrow their feeds. What they choose belongs to the browser, whoever is signed in. */
import { stringEqTrig } from "../../../lib/similarity";
import type { Platform } from "../../platform";
import { readStored, writeStored } from "../../localStorage";
import { catalogue } from "./categories/catalogue";
import { categoryIcons, DEFAULT_ICON } from "./categories/icons";

export interface Category {
  id: string;
  name: string;
  tags: string[];
  new?: boolean;
  icon?: string;
  /** The user's own. */
  added?: true;
}

type ByLanguage<T> = Record<string, Record<string, T>>;

interface Choice {
  /** Single tags beside those of the selected categories. */
  tags: ByLanguage<true>;
  selected: ByLanguage<true>;
  added: ByLanguage<Category>;
  excluded: ByLanguage<true>;
}

type Listener = (id?: string, state?: any, language?: string) => void;

const KEY = "categoriessettings";
const SIMILAR = 0.7;

const page = globalThis as { project_config?: { preferredtags?: string[] } };

/** Names that every object has can't be told from stored ones. */
const isKeepable = (name?: string | null): name is string => !!name && !(name in {});

const noListeners = () => {
  const none = (): Record<string, Listener | null | undefined> => ({});
  return { selected: none(), added: none(), tags: none(), removed: none(), excluded: none() };
};

/** The site's choice, for whoever has not chosen yet. */
function preferred(): Choice["selected"] {
  const ids = page.project_config?.preferredtags ?? [];
  if (!ids.length) return {};
  return Object.fromEntries(
    Object.keys(catalogue).map((language) => [language, Object.fromEntries(ids.map((id) => [id, true]))]),
  );
}

function readChoice(): { settings: Choice } {
  const stored = readStored<{ settings?: Partial<Choice> }>(KEY, {});
  const { tags = {}, selected = {}, added = {}, excluded = {} } = stored.settings ?? { selected: preferred() };
  return Object.assign(stored, { settings: { tags, selected, added, excluded } });
}

export class Categories {
  readonly #platform: Platform;
  #stored?: ReturnType<typeof readChoice>;
  #data?: ReturnType<typeof describe>;
  clbks = noListeners();

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  /** Read before the first change, so that a guest's doesn't replace what is stored. */
  get settings(): Choice {
    this.#stored ??= readChoice();
    return this.#stored.settings;
  }

  get data() {
    this.#data ??= describe(!this.#platform.app.nuvotdisable);
    return this.#data;
  }

  load = (done?: () => void): void => {
    this.clbks = noListeners();
    this.#stored = readChoice();
    done?.();
  };

  save = (): void => {
    this.#stored ??= readChoice();
    try {
      writeStored(KEY, this.#stored);
    } catch (error) {
      console.warn("[corvel] categories not stored:", error);
    }
  };

  /** One that the catalogue has. */
  #language(given?: string | null): string {
    const language = given || this.#platform.app.localization.key;
    return Object.hasOwn(catalogue, language) ? language : "en";
  }

  #chosen<K extends keyof Choice>(kind: K, language?: string | null): Choice[K][string] {
    return (this.settings[kind][this.#language(language)] ??= {}) as Choice[K][string];
  }

  #tell(kind: keyof Categories["clbks"], ...news: Parameters<Listener>): void {
    for (const listener of Object.values(this.clbks[kind])) listener?.(...news);
  }

  get = (language?: string | null): Category[] => [
    ...this.data.all[this.#language(language)],
    ...Object.values(this.#chosen("added", language)).map((category) => ({ ...category, added: true as const })),
  ];
  getbyid = (id: string, language?: string | null): Category | undefined =>
    this.get(language).find((category) => category.id === id);
  getbyids = (ids: string[] = [], language?: string | null): Category[] =>
    this.get(language).filter(({ id }) => ids.includes(id));
  /** In English, whatever the user reads. */
  getByIdForLogs = (id: string): Partial<Category> => this.data.all.en.find((category) => category.id === id) ?? {};
  search = (text: string): Category[] =>
    this.get().filter(({ name }) => name.toLowerCase().includes(text) || stringEqTrig(name, text) > SIMILAR);

  /** The topics of a post with these tags, and the tags that belong to none of them. */
  fromTags = (tags: string[], _language?: string): { categories: Category[]; tags: string[] } => {
    const given = tags.map((tag) => tag.toLowerCase());
    const categories = this.get().filter(
      (category) => given.filter((tag) => category.tags.includes(tag)).length === category.tags.length,
    );
    const used = new Set(categories.flatMap((category) => category.tags));
    return { categories, tags: tags.filter((tag) => !used.has(tag)) };
  };

  #tagsOf(kind: "selected" | "excluded", language?: string | null): string[] {
    const marks = this.#chosen(kind, language);
    return this.get(language).flatMap(({ id, tags }) => (marks[id] ? tags : []));
  }

  /** What a feed is asked for; with a mode only the single tags ("onlytags"), or only those of categories. */
  gettags = (language?: string | null, mode?: string | boolean): string[] => {
    const added = mode && mode !== "onlytags" ? [] : this.getaddedtags(language);
    return mode === "onlytags" ? added : [...this.#tagsOf("selected", language), ...added];
  };
  gettagsexcluded = (language?: string | null): string[] => this.#tagsOf("excluded", language);
  getaddedtags = (language?: string | null): string[] => Object.keys(this.#chosen("tags", language));
  /** Of the whole catalogue. Looked up by tags that may be anything. */
  getalltagsmap = (): Record<string, true> => {
    const tags = Object.values(this.data.all).flatMap((categories) => categories.flatMap((category) => category.tags));
    return Object.assign(Object.create(null), Object.fromEntries(tags.map((tag) => [tag, true])));
  };
  gettagsmap = (language?: string | null): Record<string, { selected: true; fixed: boolean }> => {
    const fixed = this.gettags(language, true);
    const entries = this.gettags(language).map((tag) => [tag, { selected: true, fixed: fixed.includes(tag) }]);
    return Object.assign(Object.create(null), Object.fromEntries(entries));
  };

  geteslected = (language?: string | null): Category[] => {
    const selected = this.#chosen("selected", language);
    return this.get().filter(({ id }) => selected[id]);
  };
  getwithselected = (language?: string | null): (Category & { selected: boolean; excluded: boolean })[] => {
    const [selected, excluded] = [this.#chosen("selected", language), this.#chosen("excluded", language)];
    return this.get().map((category) => ({
      ...category,
      selected: Boolean(selected[category.id]),
      excluded: Boolean(excluded[category.id]),
    }));
  };

  #refusal(id: string, language?: string | null): "emptyid" | "cantonfound" | false {
    if (!id) return "emptyid";
    return this.getbyid(id, language) ? false : "cantonfound";
  }

  #log(actionId: string, actionValue: string | undefined, isChosen: boolean): void {
    this.#platform.app.Logger?.info?.({ actionId, actionValue, actionSubType: isChosen ? "SELECT" : "DESELECT" });
  }

  select = (id: string, language?: string | null): ReturnType<Categories["exclude"]> => {
    const refusal = this.#refusal(id, language);
    if (refusal) return refusal;
    const selected = this.#chosen("selected", language);
    this.#log("SELECT_FEED_CATEGORY", this.getByIdForLogs(id).name, !selected[id]);
    const isSelected = toggle(selected, id);
    this.save();
    this.#tell("selected", id, isSelected, this.#language(language));
    return false;
  };

  exclude = (id: string, language?: string | null): "emptyid" | "cantonfound" | false => {
    const refusal = this.#refusal(id, language);
    if (refusal) return refusal;
    const selected = this.#chosen("selected", language);
    const isExcluded = toggle(this.#chosen("excluded", language), id);
    if (isExcluded && selected[id]) {
      delete selected[id];
      this.#tell("selected", id, false, this.#language(language));
    }
    this.save();
    this.#tell("excluded", id, isExcluded, this.#language(language));
    return false;
  };

  tag = (tag: string, language?: string | null): "emptyid" | false => {
    if (!isKeepable(tag)) return "emptyid";
    const tags = this.#chosen("tags", language);
    this.#log("SELECT_FEED_TAG", tag, !tags[tag]);
    const isAdded = toggle(tags, tag);
    this.save();
    this.#tell("tags", tag, isAdded, this.#language(language));
    return false;
  };

  add = (category: Category, language?: string | null): "id" | "name" | "tags" | "doublename" | false => {
    const { id, name } = category;
    if (!isKeepable(id)) return "id";
    if (!name?.trim()) return "name";
    if (!category.tags?.length) return "tags";
    category.tags = category.tags.map((tag) => tag.replace("#", "").toLowerCase());
    const added = this.#chosen("added", language);
    if (Object.values(added).some((other) => other.name === name && other.id !== id)) return "doublename";
    added[id] = { name, id, tags: category.tags };
    this.#tell("added", id, this.#language(language));
    this.save();
    return false;
  };

  remove = (id: string, language?: string | null): void => {
    const selected = this.#chosen("selected", language);
    const wasSelected = Boolean(selected[id]);
    delete this.#chosen("added", language)[id];
    delete selected[id];
    this.save();
    if (wasSelected) this.#tell("selected", id, false, this.#language(language));
    this.#tell("removed", id, this.#language(language));
  };

  clear = (language?: string | null, isOnlyTags?: boolean): void => {
    const key = this.#language(language);
    if (!isOnlyTags) this.settings.selected[key] = {};
    this.settings.excluded[key] = {};
    this.settings.tags[key] = {};
    this.save();
    this.#tell("selected", undefined, false, key);
    this.#tell("excluded", undefined, false, key);
  };
}

function toggle(marks: Record<string, true>, name: string): boolean {
  const isMarked = !marks[name];
  if (isMarked) marks[name] = true;
  else delete marks[name];
  return isMarked;
}

/** `isNew` marks the category of goods and services. */
function describe(isNew: boolean) {
  const iconOf = (id: string) => categoryIcons.find((row) => row.id === id)?.icon ?? DEFAULT_ICON;
  const all: Record<string, Category[]> = {};
  for (const [language, rows] of Object.entries(catalogue))
    all[language] = rows.map(([id, name, ...tags]) => ({
      id,
      name,
      tags,
      icon: iconOf(id),
      ...(id === "c63" && { new: isNew }),
    }));
  return { all, categoryIcons };
}
