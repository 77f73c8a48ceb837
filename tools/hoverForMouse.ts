import type { CSSOptions } from "vite";

type PostcssPlugin = NonNullable<Exclude<CSSOptions["postcss"], string | undefined>["plugins"]>[number];

/** Limits `:hover` styles to devices with a mouse. On a touch screen, a tapped element would keep them until the next tap. */
export const hoverForMouse: PostcssPlugin = {
  postcssPlugin: "hover-for-mouse",
  Rule(rule, { AtRule }) {
    const isInHoverQuery =
      rule.parent?.type === "atrule" && "params" in rule.parent && /hover/.test(`${rule.parent.params}`);
    const hovered = rule.selectors.filter((selector) => selector.includes(":hover"));
    if (isInHoverQuery || !hovered.length) return;
    const rest = rule.selectors.filter((selector) => !hovered.includes(selector));
    const query = new AtRule({ name: "media", params: "(hover: hover)" });
    rule.after(query);
    query.append(rule.clone({ selectors: hovered }));
    if (rest.length) rule.selectors = rest;
    else rule.remove();
  },
};
