/** Ignores files that are dropped outside a conversation: the browser would open them in place of the page. */
export function refuseStrayFiles(): void {
  for (const type of ["dragover", "drop"] as const)
    addEventListener(type, (event) => {
      const { dataTransfer, target, defaultPrevented } = event;
      if (defaultPrevented || target instanceof HTMLInputElement || !dataTransfer?.types.includes("Files")) return;
      event.preventDefault();
      dataTransfer.dropEffect = "none";
    });
}
