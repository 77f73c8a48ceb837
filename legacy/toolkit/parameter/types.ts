/** Initial values of fields, and how they are changed. Fields of other types start with 0. */
interface FieldType {
  initial?(): unknown;
  /** Changes lists and objects in place, since callers keep references to them. */
  update?(current: any, value: any, index: any, bound: any): unknown;
}

const emptyText = { initial: () => "" };
const emptyList = { initial: () => [] };

/** `index` is 0 for the lower bound and 1 for the upper one. */
const range = (read: (value: unknown) => unknown): FieldType => ({
  initial: () => ["", ""],
  update(bounds, value, index = 0) {
    bounds[index] = read(value);
    return bounds;
  },
});
const numberOrNothing = (value: unknown) => (value === "" || Number.isNaN(Number(value)) ? "" : Number(value));

const choices: FieldType = {
  ...emptyList,
  update(chosen: unknown[], choice) {
    const position = chosen.indexOf(choice);
    if (position < 0) chosen.push(choice);
    else chosen.splice(position, 1);
    return chosen;
  },
};

const defaultLocation = () => ({
  country: "US",
  latitude: 40.73387539871257,
  longitude: -73.98949970898434,
  place: "New York, NY 10003, USA",
  radius: 10000,
  zip: "10003",
  using: true,
});
export type Location = ReturnType<typeof defaultLocation>;

const location: FieldType = {
  initial: defaultLocation,
  update(current: Location, change: Partial<Location> | null) {
    if (!change) return defaultLocation();
    const { using = current.using, ...rest } = change;
    const changed = Object.entries(rest).filter(([key, value]) => value && Object.hasOwn(defaultLocation(), key));
    return Object.assign(current, Object.fromEntries(changed), { using });
  },
};

const TYPES = new Map<string, FieldType>([
  ...["string", "nickname", "stringany", "email", "password", "phone", "file", "text", "html", "date"].map(
    (type): [string, FieldType] => [type, emptyText],
  ),
  ["number", { update: (_, value) => Number(value) }],
  ["cash", { update: (_, value) => (Number.isNaN(Number(value)) ? null : Number(value)) }],
  ["numberrange", range(numberOrNothing)],
  ["cashrange", range(numberOrNothing)],
  ["daterange", range((day) => day)],
  [
    "hours",
    {
      initial: () => ({}),
      update(days, value, day, bound) {
        days[day] = { start: null, end: null, ...days[day], [bound]: value };
        return days;
      },
    },
  ],
  ["boolean", { initial: () => false }],
  ["values", emptyText],
  ["valuescustom", emptyText],
  ["valuesmulti", choices],
  ["valuesmultibig", choices],
  ["valuesmultitree", emptyList],
  ["location", location],
  [
    "image",
    {
      ...emptyList,
      update(names, value) {
        if (!value || Array.isArray(value)) return value;
        if (!names) return [value];
        names.push(value);
        return names;
      },
    },
  ],
  ["color", { initial: () => "#1E3DF7" }],
]);

export const typeOf = (name: string): FieldType => TYPES.get(name) ?? {};
