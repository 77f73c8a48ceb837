/** The applications that the older client's site offers for download: clients and nodes. */
import type { Platform } from "./platform";

interface ApplicationRow {
  appname: string;
  id?: string;
  text: { name: string; download: string; label: string };
  icon: string;
  /** For phones. */
  modile?: true;
  image?: string;
  hreflabel?: string;
  githublabel?: string;
  /** There is also a build that includes a node. */
  node?: true;
  /** Set by the site's configuration. */
  github?: { page?: string };
}

type Groups = Record<"ui" | "node", Record<string, ApplicationRow>>;
const NAMES: Record<string, string> = {
  android: "Android",
  ios: "Ios",
  windows: "Windows",
  macos: "macOS",
  linux: "Linux",
};

export function listApplications({ app }: Platform): Groups {
  const { e } = app.localization;
  const fullname = app.meta?.fullname ?? "";
  const row = (system: string, appname: string, download: string, label: string, more: Partial<ApplicationRow>) => ({
    appname,
    text: { name: NAMES[system], download: e(download), label: e(label) },
    icon: `<i class="fab fa-${system}"></i>`,
    ...more,
  });
  const client = (id: string, download: string, label: string, more: Partial<ApplicationRow>) => [
    id,
    row(id, fullname, download, label, { id, ...more }),
  ];
  const node = (id: string, label: string) => [id, row(id, e("e13225"), "e13226", label, {})];

  const groups: Groups = {
    ui: Object.fromEntries([
      client("android", "e132221", "e132233", {
        modile: true,
        image: "applications_android.png",
        hreflabel: "downloadplaystore",
        githublabel: "downloadgithub",
      }),
      client("ios", "e132221", "e132233ios", { modile: true, image: "applications_ios.jpg", hreflabel: "installpwa" }),
      client("windows", "e13222", "e13223", { image: "applications_windows.png", node: true }),
      client("macos", "e13222", "e132232", { image: "applications_macos.png" }),
      client("linux", "e13222", "e13224", { image: "applications_linux.png", node: true }),
    ]),
    node: Object.fromEntries([node("windows", "e13227"), node("linux", "e13228")]),
  };

  const { project_config: site } = globalThis as { project_config?: { applications?: Partial<Groups> } };
  for (const [name, rows] of Object.entries(groups))
    for (const [id, fields] of Object.entries(rows))
      Object.assign(fields, site?.applications?.[name as keyof Groups]?.[id]);
  return groups;
}
