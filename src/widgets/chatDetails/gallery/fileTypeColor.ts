const COLORS: [color: string, extensions: string][] = [
  ["#ef4444", "pdf"],
  ["#22c55e", "xlsx xls csv"],
  ["#3b82f6", "doc docx txt rtf"],
  ["#eab308", "zip rar 7z tar gz"],
  ["#a855f7", "png jpg jpeg gif webp svg"],
];

export function fileTypeColor(fileName: string): string {
  const extension = fileName.split(".").at(-1)!.toLowerCase();
  return COLORS.find(([, extensions]) => extensions.split(" ").includes(extension))?.[0] ?? "#9ca3af";
}
