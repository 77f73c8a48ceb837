/** A file that is dropped beside a conversation would take the page's place in its tab. */
export function refuseStrayFiles(): void {
  for (const type of ["dragover", "drop"] as const)
    addEventListener(type, (event) => {
      const { dataTransfer, target, defaultPrevented } = event;
      if (defaultPrevented || target instanceof HTMLInputElement || !dataTransfer?.types.includes("Files")) return;
      event.preventDefault();
      dataTransfer.dropEffect = "none";
    });
}
