// Measures how smoothly people can scroll through a calendar with thousands of events.
import type { BrowserContext } from '@playwright/test';

/**
 * At 60 frames a second, there is a new frame every 16.7 ms. If one takes longer than 25 ms, the browser has skipped at
 * least one frame.
 */
const LATE = 25;

/** Returns how many of 100 frames were late, and the longest task in milliseconds. */
export async function benchEvents(context: BrowserContext): Promise<{ late: number; longest: number }> {
  const page = await context.newPage();
  await page.goto('/app/events');
  const list = page.locator('app-calendar-list .scroller.placed');
  await list.locator('app-event-item').first().waitFor({ timeout: 60_000 });
  await page.waitForLoadState('networkidle');
  await page.waitForTimeout(3000);
  const result = await list.evaluate(scroll, LATE);
  await page.close();
  return result;
}

/** This function runs in the page. */
async function scroll(list: HTMLElement | SVGElement, late: number) {
  let longest = 0;
  const observer = new PerformanceObserver((tasks) => {
    for (const { duration } of tasks.getEntries()) {
      longest = Math.max(longest, duration);
    }
  });
  observer.observe({ type: 'longtask' });
  const frames: number[] = [];
  for (const step of [40, -40, -40, 40]) {
    let last = await new Promise<number>(requestAnimationFrame);
    for (let count = 0; count < 300; count++) {
      list.scrollTop += step;
      const now = await new Promise<number>(requestAnimationFrame);
      frames.push(now - last);
      last = now;
    }
  }
  await new Promise((later) => setTimeout(later, 200));
  observer.disconnect();
  return { late: (100 * frames.filter((time) => time > late).length) / frames.length, longest };
}
