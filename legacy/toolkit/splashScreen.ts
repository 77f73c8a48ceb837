import { rifticker } from "../lib/index";

const ZOOM_MS = 500;
const ROTATION_MS = 1000;

/** Rotates the logo until the page calls `hideSplashScreen`, and then until the end of the current rotation. */
export function startSplashScreen(): void {
  const screen = document.getElementById("splashScreen");
  if (!screen) return;
  const logo = screen.querySelector(".icon")?.classList;
  let rotation: ReturnType<typeof setInterval> | undefined;
  let isHidingRequested = false;
  let isHiding = false;

  function onRotationEnd(): void {
    if (!isHidingRequested || isHiding) return;
    isHiding = true;
    clearInterval(rotation);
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
    rotation = setInterval(onRotationEnd, ROTATION_MS);
    onRotationEnd();
  }, ZOOM_MS);
  Object.assign(globalThis, {
    hideSplashScreen: () => void (isHidingRequested = true),
    rotatingAnimationEnded: onRotationEnd,
  });
}
