/*
 * Plays one session through a real `FocusManager`: a key press opens a page, then the page changes
 * its step. The manager reacts to events and mutations on the document, so the test drives it only
 * through these. Each part builds on the focus and the step that the previous one left behind.
 */
import { wait } from '@common/wait';
import { expect, it, vi } from 'vitest';
import { FocusManager } from './focus-manager';

it('moves the focus to the heading of a new page, unless the person has already gone on from there', async () => {
  // A DOM without layout has no rectangles, so each element gets one here to count as visible.
  vi.spyOn(Element.prototype, 'getClientRects').mockReturnValue([{}] as unknown as DOMRectList);
  const listeners = vi.spyOn(document, 'addEventListener');
  new FocusManager();
  const outlet = document.createElement('ion-router-outlet');
  document.body.append(outlet);
  outlet.innerHTML = '<div class="ion-page"><h1 data-step="3">Is it right?</h1><button>Yes</button></div>';
  const press = (key: string, target: Element | null) =>
    target?.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }));
  // Without a key press first, the manager would ignore the opened page. This press also stores
  // step 3.
  press('Enter', outlet.querySelector('button'));
  outlet.innerHTML = '<div class="ion-page"><h1 data-step="0">Questions</h1><textarea></textarea></div>';
  outlet.firstElementChild?.dispatchEvent(new Event('ionViewDidEnter', { bubbles: true }));
  await vi.waitFor(() => expect(document.activeElement).toBe(outlet.querySelector('h1')));

  // Screen readers move the focus without a key.
  const field = outlet.querySelector('textarea');
  field?.focus();
  field?.classList.add('has-focus');
  // The check runs 250 ms after a change, plus a frame, so 400 ms is enough to see that nothing
  // moved.
  await wait(400);
  expect(document.activeElement).toBe(field);

  // Now the page shows its next step, and the person is already in its field.
  const heading = outlet.querySelector('h1');
  heading?.focus();
  press('Enter', heading);
  heading?.setAttribute('data-step', '1');
  // The observer watches `class` but not `data-step`, so this change is what triggers the check.
  heading?.classList.add('next');
  field?.focus();
  await wait(400);
  expect(document.activeElement).toBe(field);

  // This isn't an action key, so it disconnects the observer before the cleanup.
  press('a', field);
  for (const [name, listener, options] of listeners.mock.calls) {
    document.removeEventListener(name, listener, options);
  }
  outlet.remove();
  vi.restoreAllMocks();
});
