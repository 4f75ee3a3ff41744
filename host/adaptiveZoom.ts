// The UI is laid out for a window of 1024 by 720. In a smaller one the page is zoomed out, as far as it stays
// legible.

const DESIGN_VIEWPORT_WIDTH = 1024;
const DESIGN_VIEWPORT_HEIGHT = 720;
const MIN_ADAPTIVE_ZOOM = 0.7;
const ADAPTIVE_ZOOM_EPSILON = 0.01;

export function resolveAdaptiveZoom(contentWidth: number, contentHeight: number): number {
  const fittingZoom = Math.min(
    1,
    contentWidth / DESIGN_VIEWPORT_WIDTH,
    contentHeight / DESIGN_VIEWPORT_HEIGHT,
  );
  return Math.max(MIN_ADAPTIVE_ZOOM, fittingZoom);
}

/** Setting the zoom lays the page out anew, so a difference that nobody sees is left alone. */
export function shouldApplyAdaptiveZoom(current: number, wanted: number): boolean {
  return Math.abs(current - wanted) >= ADAPTIVE_ZOOM_EPSILON;
}
