// Measures the waiting times while people create a post for the club's social media.
import { templateId } from '@common/posts/templates';
import { type BrowserContext, expect, type Page } from '@playwright/test';

/** Returns the times in milliseconds until the builder has opened, reacted to a key, and created a picture and a video. */
export async function benchPosts(context: BrowserContext) {
  const page = await context.newPage();
  await page.goto('/app/vimbly');
  await page.waitForLoadState('networkidle');
  const resultButton = page.getByRole('button', { name: 'Result', exact: true });
  const opening = await resultButton.evaluate(measureOpening);
  const keystroke = await longestKeystroke(page);
  const picture = await measureRendering(context, 'png');
  const video = await measureRendering(context, 'mp4');
  return { opening, keystroke, picture, video };
}

/** Types a headline. Returns the longest time until the preview shows a new letter. */
async function longestKeystroke(page: Page): Promise<number> {
  const builder = page.locator('app-vimbly-builder');
  await builder.getByRole('button', { name: 'Text' }).click();
  const headlineField = builder.getByLabel('Headline', { exact: true });
  await expect(headlineField).toBeVisible();

  const headline = 'What a day for a cup';
  const times: number[] = [];
  for (let length = 1; length <= headline.length; length++) {
    times.push(await headlineField.evaluate(measureTyping, headline.slice(0, length)));
  }
  return Math.max(...times);
}

/** Requests a post from the server as a picture or video, and returns how long this takes. */
async function measureRendering(context: BrowserContext, format: 'png' | 'mp4'): Promise<number> {
  const photo = { source: '/media/scenes/match-3-saltmarsh.svg', duration: 5, elements: [{ text: 'Derby' }] };
  const query = new URLSearchParams({
    template_id: templateId('polaroidReel', 'Post'),
    output_format: format,
    'Photos.elements': JSON.stringify([photo]),
  });
  const start = performance.now();
  const response = await context.request.get(`/outside/renders/v1/direct?&${query}`, { timeout: 120_000 });
  expect(response.headers()['content-type']).toBe(format === 'png' ? 'image/png' : 'video/mp4');
  return performance.now() - start;
}

/** Returns the time until the builder shows the preview. This function runs in the page. */
async function measureOpening(button: HTMLElement | SVGElement): Promise<number> {
  const start = performance.now();
  (button as HTMLElement).click();
  while (!document.querySelector('app-vimbly-builder .poster text')) {
    await new Promise((resolve) => requestAnimationFrame(resolve));
  }
  return performance.now() - start;
}

/** Returns the time until the preview shows the typed text. This function runs in the page. */
async function measureTyping(input: HTMLElement | SVGElement, text: string): Promise<number> {
  await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
  const start = performance.now();
  (input as HTMLInputElement).value = text;
  input.dispatchEvent(new InputEvent('input', { bubbles: true }));
  const preview = document.querySelector('app-vimbly-builder .poster');
  // Some designs use capitals or break the text into several lines. Ignore both.
  const expectedText = text.replace(/\s/g, '').toUpperCase();
  while (!preview?.textContent?.replace(/\s/g, '').toUpperCase().includes(expectedText)) {
    await new Promise((resolve) => requestAnimationFrame(resolve));
  }
  return performance.now() - start;
}
