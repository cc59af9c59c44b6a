// Measures the waiting times while people create a post for the club's social media.
import { templateId } from '@common/posts/templates';
import { type BrowserContext, expect } from '@playwright/test';

export async function benchPosts(context: BrowserContext) {
  const page = await context.newPage();
  await page.goto('/app/vimbly');
  await page.waitForLoadState('networkidle');
  const start = page.getByRole('button', { name: 'Result', exact: true });
  const opening = await start.evaluate(async (button: HTMLElement) => {
    const since = performance.now();
    button.click();
    while (!document.querySelector('app-vimbly-builder .poster text')) {
      await new Promise((next) => requestAnimationFrame(next));
    }
    return performance.now() - since;
  });

  await page.locator('app-vimbly-builder').getByRole('button', { name: 'Text' }).click();
  const headline = page.locator('app-vimbly-builder').getByLabel('Headline', { exact: true });
  await expect(headline).toBeVisible();
  const keystrokes: number[] = [];
  for (let length = 1; length <= 20; length++) {
    const text = 'What a day for a cup'.slice(0, length);
    keystrokes.push(await headline.evaluate(type, text));
  }

  const render = async (format: 'png' | 'mp4') => {
    const photos = [
      { source: '/media/scenes/match-3-saltmarsh.svg', duration: 5, elements: [{ text: 'Derby' }] },
    ];
    const query = new URLSearchParams({
      template_id: templateId('polaroidReel', 'Post'),
      output_format: format,
      'Photos.elements': JSON.stringify(photos),
    });
    const since = performance.now();
    const answer = await context.request.get(`/outside/renders/v1/direct?&${query}`, { timeout: 120_000 });
    expect(answer.headers()['content-type']).toBe(format === 'png' ? 'image/png' : 'video/mp4');
    return performance.now() - since;
  };
  const picture = await render('png');
  return { opening, keystroke: Math.max(...keystrokes), picture, video: await render('mp4') };
}

/** This function runs in the page. It returns the time until the preview shows the typed text. */
async function type(input: HTMLElement | SVGElement, text: string): Promise<number> {
  await new Promise((next) => requestAnimationFrame(() => setTimeout(next)));
  const since = performance.now();
  (input as HTMLInputElement).value = text;
  input.dispatchEvent(new InputEvent('input', { bubbles: true }));
  const poster = document.querySelector('app-vimbly-builder .poster');
  // Some designs use capitals or break the text into several lines. Ignore both.
  const shown = text.replace(/\s/g, '').toUpperCase();
  while (!poster?.textContent?.replace(/\s/g, '').toUpperCase().includes(shown)) {
    await new Promise((next) => requestAnimationFrame(next));
  }
  return performance.now() - since;
}
