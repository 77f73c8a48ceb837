/** The backgrounds for conversations. Each value is a CSS background. */
export const WALLPAPER_COLORS = [
  { name: "Slate", value: "#64748b" },
  { name: "Stone", value: "#78716c" },
  { name: "Sage", value: "#6b8f71" },
  { name: "Sky", value: "#7dd3fc" },
  { name: "Lavender", value: "#c4b5fd" },
  { name: "Peach", value: "#fda4af" },
  { name: "Sand", value: "#d6d3d1" },
  { name: "Night", value: "#1e293b" },
] as const;
export const WALLPAPER_GRADIENTS = [
  { name: "Ocean", value: "linear-gradient(135deg, #667eea 0%, #764ba2 100%)" },
  { name: "Sunset", value: "linear-gradient(135deg, #f093fb 0%, #f5576c 100%)" },
  { name: "Forest", value: "linear-gradient(135deg, #11998e 0%, #38ef7d 100%)" },
  { name: "Dusk", value: "linear-gradient(135deg, #2c3e50 0%, #4ca1af 100%)" },
] as const;
