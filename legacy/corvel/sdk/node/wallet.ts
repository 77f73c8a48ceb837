import { rifticker } from "../../../lib/index";
import { elementsOf, type Elements } from "../../../toolkit/selection";

interface Balance {
  actual: number;
  /** The part that can't be spent yet. */
  tempbalance: number;
}

/** Draws a bar with the spendable share of the balance. No bar is shown if all of it can be spent. */
export const wallet = {
  drawSpendLineActions: (target: Elements, { actual, tempbalance }: Balance, done?: () => void): void => {
    const [element] = elementsOf(target);
    rifticker.add(() => {
      const spendable = actual - tempbalance;
      const bar = element.querySelector(".spendLine");
      if (actual > 0 && spendable < actual) {
        const line = (bar ?? element.appendChild(newBar())).querySelector<HTMLElement>(".line")!;
        line.classList.toggle("bad", spendable === 0);
        line.style.width = `${(100 * spendable) / actual}%`;
      } else bar?.remove();
      done?.();
    });
  },
};

function newBar(): Element {
  const bar = Object.assign(document.createElement("div"), { className: "spendLine" });
  bar.append(Object.assign(document.createElement("div"), { className: "line" }));
  return bar;
}
