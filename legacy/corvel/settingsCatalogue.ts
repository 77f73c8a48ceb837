/** The settings of the older client, with their default values. */
interface SettingsMetaEntry {
  name: string;
  id: string;
  type: "BOOLEAN" | "VALUES";
  value?: boolean | string;
  possibleValues?: string[];
  possibleValuesLabels?: string[];
  placeholder?: string;
  defaultValue?: string;
}

/** Setting, default value, and the key of its text if that has another name. */
const SWITCHES: [id: string, value: boolean | undefined, text?: string][] = [
  ["preview", false, "disablePreview"],
  ["sound", true],
  ["win", true, "e13268"],
  ["transactions", true, "e13269"],
  ["upvotes", true, "e13270"],
  ["downvotes", false, "e13270d"],
  ["comments", true, "e13271"],
  ["answers", true, "e13272"],
  ["followers", true, "e13273"],
  ["commentScore", true, "e13275"],
  ["embedvideo", true, "e13276"],
  ["videoautoplay2", false, "e13277"],
  ["videop2p", true, "videop2psettings"],
  ["videoTranscoding", true, "settingsTranscoding"],
  ["autostart", undefined, "e13278"],
  ["vidgetchat", true, "e13279"],
  ["vidgettags", true, "e13280"],
  ["vidgetlastcomments", true, "e13281"],
  ["vidgetstaking", true],
  ["interfacemobilelayoutmenu", false],
  ["commentsOrder", undefined], // not a switch: replaced below, in the same place
  ["enablePeertube", false],
  ["hierarchicalShares", false],
  ["historicalShares", false],
  ["openlinksinelectron", false, "openlinkssettings"],
  ["sendUserStatistics", true],
  ["canuseip", false, "canuseipsetting"],
  ["useanimations", true],
];

const UNTRANSLATED: Record<string, string> = {
  vidgetstaking: "Staking Nuvotcoin vidget",
  enablePeertube: "Use PeerTube for uploading videos",
  hierarchicalShares: "Hierarchical Post Feed",
  historicalShares: "Historical Post Feed",
};

const ORDERS = ["interesting", "timeup", "time"];

/** Returns a new object each time, since callers change the values. `e` translates a text's key. */
export function createSettingsCatalogue(e: (key: string) => string): Record<string, SettingsMetaEntry> {
  const entries = SWITCHES.map(([key, value, text = key]): [string, SettingsMetaEntry] => {
    const id = key === "videoTranscoding" ? "transcoding" : key;
    return [key, { name: UNTRANSLATED[key] ?? e(text), id, type: "BOOLEAN", ...(value !== undefined && { value }) }];
  });
  const catalogue = Object.fromEntries(entries);
  catalogue.commentsOrder = {
    name: e("commentsOrder"),
    id: "commentsOrder",
    type: "VALUES",
    value: "",
    possibleValues: [...ORDERS],
    possibleValuesLabels: ORDERS.map((order) => e(`comments_${order}`)),
    placeholder: e("commentsOrderPlaceholder"),
    defaultValue: e("comments_interesting"),
  };
  return catalogue;
}
