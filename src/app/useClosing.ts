/**
 * Escape and the browser's back button close what is open, in the order of a phone's back button.
 *
 * Each open thing has a step of its own in the browser's history; the address stays the same. Going back closes the thing,
 * and whatever closes by other means takes its step along.
 */
import { watch } from "vue";
import { handleBackButton, openCount } from "#shared/lib/interaction/backButton";
import { isComposing } from "#shared/lib/interaction/composing";
import { followEvent } from "#shared/lib/page/followEvent";

interface Steps {
  address: string;
  count: number;
}

/** How many steps the history has for this address; a change of pages leaves them behind. */
function stepsHere(): number {
  const steps = (history.state as { steps?: Steps } | null)?.steps;
  return steps?.address === location.href ? steps.count : 0;
}

function addStep(): void {
  const steps: Steps = { address: location.href, count: stepsHere() + 1 };
  history.pushState({ ...history.state, steps }, "");
}

export function useClosing(): void {
  let address = location.href;
  let isRefunding = false;

  function followOpenThings(): void {
    if (isRefunding) return;
    address = location.href;
    while (stepsHere() < openCount.value) addStep();
    const surplus = stepsHere() - openCount.value;
    if (surplus > 0) {
      isRefunding = true;
      history.go(-surplus);
    }
  }
  // a moment later: a menu that closes may open a dialog, or lead to another page
  const followSoon = () => setTimeout(followOpenThings);

  function onStep({ state }: PopStateEvent): void {
    // Without a state it is a new step, to a link that was put into the address bar; the router may have left it already.
    const wentBack = state && !isRefunding && location.href === address && stepsHere() < openCount.value;
    isRefunding = false;
    if (wentBack && !handleBackButton()) return history.back();
    followSoon();
  }

  function onKeydown(event: KeyboardEvent): void {
    if (event.key !== "Escape" || event.defaultPrevented || event.repeat || isComposing(event)) return;
    if (handleBackButton()) event.preventDefault();
  }

  watch(openCount, followSoon, { immediate: true });
  followEvent(window, "popstate", onStep);
  followEvent(document, "keydown", onKeydown);
}
