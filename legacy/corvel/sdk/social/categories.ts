/** Categories by which users filter their feeds. The selection belongs to the browser, not to an account. */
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
  /** Whether the user has created it. */
  added?: true;
}

type ByLanguage<T> = Record<string, Record<string, T>>;

interface Selection {
  /** Selected tags that belong to no selected category. */
  tags: ByLanguage<true>;
  selected: ByLanguage<true>;
  added: ByLanguage<Category>;
  excluded: ByLanguage<true>;
}

type Listener = (id?: string, state?: any, language?: string) => void;

const KEY = "categoriessettings";
const MIN_SIMILARITY = 0.7;

const page = globalThis as { project_config?: { preferredtags?: string[] } };

/** Properties that every object inherits, such as "constructor", can't be used as keys. */
const isValidKey = (name?: string | null): name is string => !!name && !(name in {});

const noListeners = () => {
  const none = (): Record<string, Listener | null | undefined> => ({});
  return { selected: none(), added: none(), tags: none(), removed: none(), excluded: none() };
};

/** The site's default selection. */
function defaultSelection(): Selection["selected"] {
  const ids = page.project_config?.preferredtags ?? [];
  if (!ids.length) return {};
  return Object.fromEntries(
    Object.keys(catalogue).map((language) => [language, Object.fromEntries(ids.map((id) => [id, true]))]),
  );
}

function readSelection(): { settings: Selection } {
  const stored = readStored<{ settings?: Partial<Selection> }>(KEY, {});
  const { tags = {}, selected = {}, added = {}, excluded = {} } = stored.settings ?? { selected: defaultSelection() };
  return Object.assign(stored, { settings: { tags, selected, added, excluded } });
}

export class Categories {
  readonly #platform: Platform;
  #stored?: ReturnType<typeof readSelection>;
  #data?: ReturnType<typeof loadCategories>;
  clbks = noListeners();

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  /** Read at the first access, so that a change never overwrites the stored selection. */
  get settings(): Selection {
    this.#stored ??= readSelection();
    return this.#stored.settings;
  }

  get data() {
    this.#data ??= loadCategories(!this.#platform.app.nuvotdisable);
    return this.#data;
  }

  load = (done?: () => void): void => {
    this.clbks = noListeners();
    this.#stored = readSelection();
    done?.();
  };

  save = (): void => {
    this.#stored ??= readSelection();
    try {
      writeStored(KEY, this.#stored);
    } catch (error) {
      console.warn("[corvel] categories not stored:", error);
    }
  };

  /** Falls back to English if the catalogue lacks the language. */
  #language(requested?: string | null): string {
    const language = requested || this.#platform.app.localization.key;
    return Object.hasOwn(catalogue, language) ? language : "en";
  }

  #entriesOf<K extends keyof Selection>(kind: K, language?: string | null): Selection[K][string] {
    return (this.settings[kind][this.#language(language)] ??= {}) as Selection[K][string];
  }

  #notify(kind: keyof Categories["clbks"], ...values: Parameters<Listener>): void {
    for (const listener of Object.values(this.clbks[kind])) listener?.(...values);
  }

  get = (language?: string | null): Category[] => [
    ...this.data.all[this.#language(language)],
    ...Object.values(this.#entriesOf("added", language)).map((category) => ({ ...category, added: true as const })),
  ];
  getbyid = (id: string, language?: string | null): Category | undefined =>
    this.get(language).find((category) => category.id === id);
  getbyids = (ids: string[] = [], language?: string | null): Category[] =>
    this.get(language).filter(({ id }) => ids.includes(id));
  /** Always in English. */
  getByIdForLogs = (id: string): Partial<Category> => this.data.all.en.find((category) => category.id === id) ?? {};
  search = (text: string): Category[] =>
    this.get().filter(({ name }) => name.toLowerCase().includes(text) || stringEqTrig(name, text) > MIN_SIMILARITY);

  /** Splits a post's tags into categories, all of whose tags it has, and remaining tags. */
  fromTags = (tags: string[], _language?: string): { categories: Category[]; tags: string[] } => {
    const lowerCase = tags.map((tag) => tag.toLowerCase());
    const categories = this.get().filter(
      (category) => lowerCase.filter((tag) => category.tags.includes(tag)).length === category.tags.length,
    );
    const used = new Set(categories.flatMap((category) => category.tags));
    return { categories, tags: tags.filter((tag) => !used.has(tag)) };
  };

  #tagsOf(kind: "selected" | "excluded", language?: string | null): string[] {
    const marks = this.#entriesOf(kind, language);
    return this.get(language).flatMap(({ id, tags }) => (marks[id] ? tags : []));
  }

  /**
   * The tags for a feed: those of selected categories, and single ones. With the mode "onlytags", only single ones are
   * returned, and with any other mode only those of categories.
   */
  gettags = (language?: string | null, mode?: string | boolean): string[] => {
    const added = mode && mode !== "onlytags" ? [] : this.getaddedtags(language);
    return mode === "onlytags" ? added : [...this.#tagsOf("selected", language), ...added];
  };
  gettagsexcluded = (language?: string | null): string[] => this.#tagsOf("excluded", language);
  getaddedtags = (language?: string | null): string[] => Object.keys(this.#entriesOf("tags", language));
  /** All tags of the catalogue. Without a prototype, since the tags that are looked up may be any text. */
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
    const selected = this.#entriesOf("selected", language);
    return this.get().filter(({ id }) => selected[id]);
  };
  getwithselected = (language?: string | null): (Category & { selected: boolean; excluded: boolean })[] => {
    const [selected, excluded] = [this.#entriesOf("selected", language), this.#entriesOf("excluded", language)];
    return this.get().map((category) => ({
      ...category,
      selected: Boolean(selected[category.id]),
      excluded: Boolean(excluded[category.id]),
    }));
  };

  #check(id: string, language?: string | null): "emptyid" | "cantonfound" | false {
    if (!id) return "emptyid";
    return this.getbyid(id, language) ? false : "cantonfound";
  }

  #log(actionId: string, actionValue: string | undefined, isChosen: boolean): void {
    this.#platform.app.Logger?.info?.({ actionId, actionValue, actionSubType: isChosen ? "SELECT" : "DESELECT" });
  }

  select = (id: string, language?: string | null): ReturnType<Categories["exclude"]> => {
    const error = this.#check(id, language);
    if (error) return error;
    const selected = this.#entriesOf("selected", language);
    this.#log("SELECT_FEED_CATEGORY", this.getByIdForLogs(id).name, !selected[id]);
    const isSelected = toggle(selected, id);
    this.save();
    this.#notify("selected", id, isSelected, this.#language(language));
    return false;
  };

  exclude = (id: string, language?: string | null): "emptyid" | "cantonfound" | false => {
    const error = this.#check(id, language);
    if (error) return error;
    const selected = this.#entriesOf("selected", language);
    const isExcluded = toggle(this.#entriesOf("excluded", language), id);
    if (isExcluded && selected[id]) {
      delete selected[id];
      this.#notify("selected", id, false, this.#language(language));
    }
    this.save();
    this.#notify("excluded", id, isExcluded, this.#language(language));
    return false;
  };

  tag = (tag: string, language?: string | null): "emptyid" | false => {
    if (!isValidKey(tag)) return "emptyid";
    const tags = this.#entriesOf("tags", language);
    this.#log("SELECT_FEED_TAG", tag, !tags[tag]);
    const isAdded = toggle(tags, tag);
    this.save();
    this.#notify("tags", tag, isAdded, this.#language(language));
    return false;
  };

  add = (category: Category, language?: string | null): "id" | "name" | "tags" | "doublename" | false => {
    const { id, name } = category;
    if (!isValidKey(id)) return "id";
    if (!name?.trim()) return "name";
    if (!category.tags?.length) return "tags";
    category.tags = category.tags.map((tag) => tag.replace("#", "").toLowerCase());
    const added = this.#entriesOf("added", language);
    if (Object.values(added).some((other) => other.name === name && other.id !== id)) return "doublename";
    added[id] = { name, id, tags: category.tags };
    this.#notify("added", id, this.#language(language));
    this.save();
    return false;
  };

  remove = (id: string, language?: string | null): void => {
    const selected = this.#entriesOf("selected", language);
    const wasSelected = Boolean(selected[id]);
    delete this.#entriesOf("added", language)[id];
    delete selected[id];
    this.save();
    if (wasSelected) this.#notify("selected", id, false, this.#language(language));
    this.#notify("removed", id, this.#language(language));
  };

  clear = (language?: string | null, isOnlyTags?: boolean): void => {
    const key = this.#language(language);
    if (!isOnlyTags) this.settings.selected[key] = {};
    this.settings.excluded[key] = {};
    this.settings.tags[key] = {};
    this.save();
    this.#notify("selected", undefined, false, key);
    this.#notify("excluded", undefined, false, key);
  };
}

function toggle(marks: Record<string, true>, name: string): boolean {
  const isMarked = !marks[name];
  if (isMarked) marks[name] = true;
  else delete marks[name];
  return isMarked;
}

/** `isNew` is for the category of goods and services. */
function loadCategories(isNew: boolean) {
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
