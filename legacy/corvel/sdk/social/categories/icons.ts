/** Icons of the categories. Some categories exist only in older clients. */
export const DEFAULT_ICON = "mouse-pointer";

export const categoryIcons = [
  { id: "c2", icon: "face-slightly-smiling" },
  { id: "c3", icon: "award" },
  { id: "c73", icon: "hand-fist" },
  { id: "c4", icon: "bitcoin" },
  { id: "c5", icon: "microscope" },
  { id: "c55", icon: "book" },
  { id: "c6", icon: "dollar-sign" },
  { id: "c72", icon: "thermometer" },
  { id: "c7", icon: "flag" },
  { id: "c8", icon: "footprints" },
  { id: "c9", icon: "gamepad" },
  { id: "c10", icon: "rocket" },
  { id: "c11", icon: "eighth-notes" },
  { id: "c12", icon: "newspaper" },
  { id: "c13", icon: "rotate-ccw-clock" },
  { id: "c14", icon: "bookmark" },
  { id: "c15", icon: "film" },
  { id: "c16", icon: "paw-print" },
  { id: "c17", icon: "route" },
  { id: "c18", icon: "pencil-ruler" },
];
