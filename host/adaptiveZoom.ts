// Zooms the page out in small windows: the UI is designed for at least 1024 × 720 pixels. The zoom never goes below
// 0.7, so that text stays legible.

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

/**
 * Returns false if the difference is too small to be seen. Each change of the zoom makes the browser lay out the page
 * again.
 */
export function shouldApplyAdaptiveZoom(current: number, wanted: number): boolean {
  return Math.abs(current - wanted) >= ADAPTIVE_ZOOM_EPSILON;
}
