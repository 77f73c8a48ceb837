/** The element or point that a menu opens beside. */
export type MenuAnchor = HTMLElement | { x: number; y: number };
