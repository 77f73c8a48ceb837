import type { Field } from "./field";

export function bindCategory({ parameter, block, redraw }: Field): void {
  const onSelectCategory = ({ path }: { path: string }) => {
    parameter.set(path);
    redraw();
  };
  block[0].addEventListener("click", () => {
    const path = block[0].getAttribute("parent");
    const essenseData = { header: "Select Category", path, validation: "canCreateItem", onSelectCategory };
    parameter.app?.nav.api.load({ open: true, id: "postSelectCategory", inWnd: true, essenseData });
  });
}
