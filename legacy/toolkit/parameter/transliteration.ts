const LATIN: Record<string, string> = {
  ...Object.fromEntries([..."абвгдеёзийклмнопрстуфхцыэ"].map((letter, i) => [letter, "abvgdeeziyklmnoprstufhcye"[i]])),
  ж: "zh",
  ч: "ch",
  ш: "sh",
  щ: "sch",
  ю: "yu",
  я: "ya",
  ь: "",
  ъ: "",
};

/** Converts Cyrillic letters to Latin ones, for nicknames. */
export const pstranslit = (word: string): string =>
  word.replace(/[а-яё]/gi, (letter) => {
    const latin = LATIN[letter.toLowerCase()];
    return letter === letter.toLowerCase() ? latin : latin.charAt(0).toUpperCase() + latin.slice(1);
  });
