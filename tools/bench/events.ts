// Measures how smoothly people can scroll through a calendar with thousands of events.
import type { BrowserContext } from '@playwright/test';

/**
 * At 60 frames a second, there is a new frame every 16.7 ms. If one takes longer than 25 ms, the browser has skipped at
 * least one frame.
 */
const LATE_FRAME_MS = 25;

/** Returns how many of 100 frames were late, and the longest task in milliseconds. */
export async function benchEvents(
  context: BrowserContext,
): Promise<{ lateFramesPercent: number; longestTask: number }> {
  const page = await context.newPage();
  await page.goto('/app/events');
  const list = page.locator('app-calendar-list .scroller.placed');
  await list.locator('app-event-item').first().waitFor({ timeout: 60_000 });
  await page.waitForLoadState('networkidle');
  await page.waitForTimeout(3000);
  const { frameTimes, longestTask } = await list.evaluate(scrollAndMeasure);
  await page.close();

  const lateFrames = frameTimes.filter((time) => time > LATE_FRAME_MS);
  return { lateFramesPercent: (100 * lateFrames.length) / frameTimes.length, longestTask };
}

/** Scrolls down, up and down again. This function runs in the page. */
async function scrollAndMeasure(list: HTMLElement | SVGElement) {
  let longestTask = 0;
  const observer = new PerformanceObserver((tasks) => {
    for (const { duration } of tasks.getEntries()) {
      longestTask = Math.max(longestTask, duration);
    }
  });
  observer.observe({ type: 'longtask' });

  const frameTimes: number[] = [];
  for (const pixelsPerFrame of [40, -40, -40, 40]) {
    let previousFrame = await new Promise<number>(requestAnimationFrame);
    for (let count = 0; count < 300; count++) {
      list.scrollTop += pixelsPerFrame;
      const currentFrame = await new Promise<number>(requestAnimationFrame);
      frameTimes.push(currentFrame - previousFrame);
      previousFrame = currentFrame;
    }
  }
  // The browser reports long tasks a little later.
  await new Promise((resolve) => setTimeout(resolve, 200));
  observer.disconnect();
  return { frameTimes, longestTask };
}
