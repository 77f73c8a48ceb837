/** What a field of each type holds at first, and how it takes a value. Types that aren't here begin with 0. */
interface FieldType {
  first?(): unknown;
  /** Lists and records are changed in place: callers hold them. */
  take?(held: any, value: any, index: any, bound: any): unknown;
}

const emptyText = { first: () => "" };
const emptyList = { first: () => [] };

/** One end of a range, from 0 on. */
const range = (read: (value: unknown) => unknown): FieldType => ({
  first: () => ["", ""],
  take(ends, value, index = 0) {
    ends[index] = read(value);
    return ends;
  },
});
const numberOrNothing = (value: unknown) => (value === "" || Number.isNaN(Number(value)) ? "" : Number(value));

const choices: FieldType = {
  ...emptyList,
  take(chosen: unknown[], choice) {
    const position = chosen.indexOf(choice);
    if (position < 0) chosen.push(choice);
    else chosen.splice(position, 1);
    return chosen;
  },
};

const usualPlace = () => ({
  country: "US",
  latitude: 40.73387539871257,
  longitude: -73.98949970898434,
  place: "New York, NY 10003, USA",
  radius: 10000,
  zip: "10003",
  using: true,
});
export type Place = ReturnType<typeof usualPlace>;

const location: FieldType = {
  first: usualPlace,
  take(place: Place, change: Partial<Place> | null) {
    if (!change) return usualPlace();
    const { using = place.using, ...rest } = change;
    const told = Object.entries(rest).filter(([key, value]) => value && Object.hasOwn(usualPlace(), key));
    return Object.assign(place, Object.fromEntries(told), { using });
  },
};

const TYPES = new Map<string, FieldType>([
  ...["string", "nickname", "stringany", "email", "password", "phone", "file", "text", "html", "date"].map(
    (type): [string, FieldType] => [type, emptyText],
  ),
  ["number", { take: (_, value) => Number(value) }],
  ["cash", { take: (_, value) => (Number.isNaN(Number(value)) ? null : Number(value)) }],
  ["numberrange", range(numberOrNothing)],
  ["cashrange", range(numberOrNothing)],
  ["daterange", range((day) => day)],
  [
    "hours",
    {
      first: () => ({}),
      take(days, value, day, bound) {
        days[day] = { start: null, end: null, ...days[day], [bound]: value };
        return days;
      },
    },
  ],
  ["boolean", { first: () => false }],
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
      take(names, value) {
        if (!value || Array.isArray(value)) return value;
        return names ? (names.push(value), names) : [value];
      },
    },
  ],
  ["color", { first: () => "#1E3DF7" }],
]);

export const typeOf = (name: string): FieldType => TYPES.get(name) ?? {};
