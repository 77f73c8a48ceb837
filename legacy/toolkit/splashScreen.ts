import { rifticker } from "../lib/index";

const ZOOM_MS = 500;
const TURN_MS = 1000;

/** The logo turns until the page asks it to go, and then to the end of its turn. */
export function startSplashScreen(): void {
  const screen = document.getElementById("splashScreen");
  if (!screen) return;
  const logo = screen.querySelector(".icon")?.classList;
  let turning: ReturnType<typeof setInterval> | undefined;
  let mayGo = false;
  let isGoing = false;

  function endTurn(): void {
    if (!mayGo || isGoing) return;
    isGoing = true;
    clearInterval(turning);
    rifticker.add(() => {
      logo?.remove("rotate");
      logo?.add("zoom-out-rotate");
      screen!.classList.add("fade-out");
      setTimeout(() => screen!.remove(), 2 * ZOOM_MS);
    });
  }
  setTimeout(() => {
    rifticker.add(() => {
      logo?.remove("zoom-in");
      logo?.add("rotate");
    });
    turning = setInterval(endTurn, TURN_MS);
    endTurn();
  }, ZOOM_MS);
  Object.assign(globalThis, { hideSplashScreen: () => void (mayGo = true), rotatingAnimationEnded: endTurn });
}
