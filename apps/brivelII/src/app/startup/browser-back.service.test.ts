/*
 * Runs the service against the browser's real history and Angular's real router. `open` adds a
 * fake overlay and sends the event that makes the service add a history entry; `back` then goes
 * back and waits until everything has settled. `seen` compares the address, the router's URL and
 * the number of elements in the body, because these can drift apart when the service hides an
 * event from the router. Every test starts on /page with /start below it, so one step too many
 * shows up as /start.
 */
import { APP_BASE_HREF, BrowserPlatformLocation, PlatformLocation } from '@angular/common';
import { TestBed } from '@angular/core/testing';
import { provideRouter, Router } from '@angular/router';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { ClubService, noClub } from '../session/data/club.service';
import { BrowserBackService } from './browser-back.service';

let router: Router;

/** Starts the app at the browser's current address. */
async function load(): Promise<void> {
  // Destroys the previous service and router. Otherwise their listeners would react to the same
  // history events as the new ones.
  TestBed.resetTestingModule();
  // Angular's tests use a mock of the location by default, which `history.back()` would not move.
  TestBed.configureTestingModule({
    providers: [
      provideRouter([{ path: '**', children: [] }]),
      { provide: APP_BASE_HREF, useValue: '/' },
      { provide: PlatformLocation, useClass: BrowserPlatformLocation },
    ],
  });
  router = TestBed.inject(Router);
  // Has to exist before the first navigation, so that it also receives the end of that navigation.
  TestBed.inject(BrowserBackService);
  router.initialNavigation();
  await settle();
}

/** Waits until the browser and then the router have finished. */
async function settle(): Promise<void> {
  // One move can trigger another, for example when leftover entries are skipped, and each arrives
  // in a later task. A fixed number of turns also suits tests in which nothing may happen.
  for (let turn = 0; turn < 30; turn++) {
    await new Promise((next) => setTimeout(next));
  }
}

async function back(): Promise<void> {
  history.back();
  await settle();
}

/** The event needs `detail`, because Ionic's real listeners from other tests may receive it, too. */
const event = (kind: string, name: string) =>
  new CustomEvent(`ion${kind}${name}`, { bubbles: true, detail: {} });

/** Opens an overlay that closes like those of Ionic. */
function open(
  kind: 'Modal' | 'Alert' | 'Popover',
  more: { canDismiss?: () => unknown; backdropDismiss?: boolean; showBackdrop?: boolean } = {},
) {
  const dismiss = async (): Promise<boolean> => {
    if (more.canDismiss && !(await more.canDismiss())) return false;
    // Sent before the element is removed, because the event has to bubble up to the document,
    // where the service listens.
    overlay.dispatchEvent(event(kind, 'WillDismiss'));
    overlay.remove();
    return true;
  };
  const overlay = Object.assign(document.createElement(`ion-${kind.toLowerCase()}`), { ...more, dismiss });
  document.body.append(overlay);
  overlay.dispatchEvent(event(kind, 'WillPresent'));
  return overlay;
}

const seen = () => [location.pathname, router.url, document.body.childElementCount];

beforeEach(async () => {
  history.pushState(null, '', '/start');
  await load();
  await router.navigateByUrl('/page');
});

afterEach(() => {
  document.body.replaceChildren();
  history.replaceState(null, '', '/');
});

it('closes the overlays one after another, and then leaves the page', async () => {
  open('Modal');
  open('Modal');
  open('Popover');
  // The overlays have the levels 1 to 3. Each press goes down one level and closes the topmost,
  // until the page's own entry is reached.
  for (const left of [2, 1, 0]) {
    await back();
    expect(seen()).toEqual(['/page', '/page', left]);
  }
  await back();
  expect(seen()).toEqual(['/start', '/start', 0]);
});

it('ignores a modal without a backdrop, which only shows a message in a corner', async () => {
  open('Modal', { showBackdrop: false });
  await back();
  expect(seen()).toEqual(['/start', '/start', 1]);
});

it('closes the menu each time it was opened', async () => {
  const menu = document.createElement('ion-menu');
  // Sends the closing event but leaves the menu in the document, so only this event tells the
  // service that the menu is closed.
  const close = vi.fn(async () => menu.dispatchEvent(new CustomEvent('ionWillClose', { bubbles: true })));
  document.body.append(Object.assign(menu, { close }));
  for (const times of [1, 2]) {
    menu.dispatchEvent(new CustomEvent('ionWillOpen', { bubbles: true }));
    await back();
    expect(close).toHaveBeenCalledTimes(times);
    expect(location.pathname).toBe('/page');
  }
  await back();
  expect(location.pathname).toBe('/start');
});

it('closes two overlays if the person presses twice quickly', async () => {
  open('Modal');
  open('Modal');
  // The browser reports a single move from level 2 to level 0, and the service has to close both
  // modals in response.
  history.go(-2);
  await settle();
  expect(seen()).toEqual(['/page', '/page', 0]);
});

it('needs no extra press after overlays were closed in another way', async () => {
  const first = open('Modal');
  await open('Modal').dismiss();
  // The popover reuses the entry at level 2 that the second modal left behind. The next press goes
  // to level 1 and closes the first modal.
  await open('Popover').dismiss();
  await back();
  expect(seen()).toEqual(['/page', '/page', 0]);

  open('Modal');
  await open('Modal').dismiss();
  await back();
  expect(seen()).toEqual(['/page', '/page', 0]);
  expect(first.isConnected).toBe(false);
  // Only a leftover entry at level 1 remains. The press lands on level 0, finds no overlay and
  // goes back one more.
  await back();
  expect(seen()).toEqual(['/start', '/start', 0]);
});

it('opens the page to which a modal leads, and then returns to the page below the modal', async () => {
  const modal = open('Modal');
  void modal.dismiss();
  await router.navigateByUrl('/other');
  await settle();
  expect(seen()).toEqual(['/other', '/other', 0]);
  open('Modal');
  await back();
  expect(seen()).toEqual(['/other', '/other', 0]);
  await back();
  expect(seen()).toEqual(['/page', '/page', 0]);
  // The press before ended on the entry left by the first modal, so this one has to skip the
  // page's own entry as well.
  await back();
  expect(seen()).toEqual(['/start', '/start', 0]);
});

it('skips a page that was replaced', async () => {
  await open('Popover').dismiss();
  // Replaces the popover's leftover entry, not that of /page below it. The service keeps the level
  // 1 and the address of /page on it, so that the last press recognises /page and skips it.
  await router.navigateByUrl('/next', { replaceUrl: true });
  await open('Popover').dismiss();
  open('Modal');
  await back();
  expect(seen()).toEqual(['/next', '/next', 0]);
  await back();
  expect(seen()).toEqual(['/start', '/start', 0]);
});

it('keeps unsaved changes if the person wants to, however often they go back', async () => {
  let answer: (leave: boolean) => void = () => undefined;
  open('Modal', {
    canDismiss: () => {
      const question = open('Alert', { backdropDismiss: false });
      return new Promise<boolean>((resolve) => {
        // Closes the question before the modal learns the answer, so the modal is the topmost
        // overlay again when it closes or stays.
        answer = (leave) => void question.dismiss().then(() => resolve(leave));
      });
    },
  });
  await back();
  expect(seen()).toEqual(['/page', '/page', 2]);
  // The question has to be answered first.
  await back();
  await back();
  expect(seen()).toEqual(['/page', '/page', 2]);
  answer(false);
  await settle();
  expect(seen()).toEqual(['/page', '/page', 1]);

  await back();
  expect(seen()).toEqual(['/page', '/page', 2]);
  answer(true);
  await settle();
  expect(seen()).toEqual(['/page', '/page', 0]);
  // The history is still at level 2, where the question was. The press reaches level 1, finds
  // nothing open and goes back two more entries.
  await back();
  expect(seen()).toEqual(['/start', '/start', 0]);
});

it('asks only once, even if the person goes back again before the question appears', async () => {
  // The promise stays pending, so the modal remains marked as closing and the second press doesn't
  // ask again.
  const asked = vi.fn(() => new Promise(() => undefined));
  open('Modal', { canDismiss: asked });
  await back();
  await back();
  expect(asked).toHaveBeenCalledOnce();
  expect(seen()).toEqual(['/page', '/page', 1]);
});

it('goes back through the pages of a modal before it closes the modal', async () => {
  const modal = open('Modal');
  const pop = async () => (pages.lastElementChild?.remove(), true);
  const canGoBack = async () => pages.childElementCount > 1;
  const pages = Object.assign(document.createElement('ion-nav'), { canGoBack, pop });
  pages.append(document.createElement('div'), document.createElement('div'));
  modal.append(pages);
  await back();
  expect([...seen(), pages.childElementCount]).toEqual(['/page', '/page', 1, 1]);
  await back();
  expect(seen()).toEqual(['/page', '/page', 0]);
});

it('needs only one press after the app was reloaded with a modal open', async () => {
  open('Modal');
  open('Modal');
  // Removes the modals without closing events, as a reload would. Their entries stay in the
  // history, and the new service reads level 2 from there.
  document.body.replaceChildren();
  await load();
  expect(seen()).toEqual(['/page', '/page', 0]);
  await back();
  expect(seen()).toEqual(['/start', '/start', 0]);
});

it.each(['', ' after a reload'])('does not return to pages of the previous club%s', async (reload) => {
  // The service ignores clubs whose `dravoVoucherId` is 0, so the records get 1 and 2.
  const records = ['saltmarsh', 'tern'].map((club, at) => ({ ...noClub, club, dravoVoucherId: at + 1 }));
  TestBed.inject(ClubService).nextAllClubs(records, 'saltmarsh');
  await router.navigateByUrl('/app/events/open/7');
  await router.navigateByUrl('/app/chats');
  await router.navigateByUrl('/app/chats/open/3');
  await router.navigateByUrl('/resume');
  // Nothing is navigating now, so the entry of /resume is stored again with the new club. The
  // entries below it keep the old one.
  TestBed.inject(ClubService).nextCurrentClub('tern');
  await router.navigateByUrl('/app/events/open/8');
  await router.navigateByUrl('/app/dashboard');
  if (reload) {
    await load();
  }
  // /app/chats/open/3 becomes /app/chats. The next press meets the real /app/chats entry, which is
  // already shown, so it goes on to /app/events/open/7, which becomes /app/events.
  const ways = ['/app/events/open/8', '/resume', '/app/chats', '/app/events', '/page'];
  for (const way of ways) {
    await back();
    expect(seen()).toEqual([way, way, 0]);
  }
});
