import { headingOf } from './heading';
import { isElementVisible } from './is-element-visible';
import { currentWork } from './pending-work';
import { hasNoFocus, hasPhysicalKeyboard } from './physical-keyboard';

/** The delay in milliseconds before the focus is checked. Until then, a closing dialog may restore it by itself. */
const PAUSE = 250;
const KEPT = 40;

/** Keys that can remove the element that has the focus, for example by closing a dialog or deleting a row. */
const acting = new Set(['Enter', ' ', 'Escape', 'Delete', 'Backspace']);
/** In the fields for a code, the last digit submits the form, so every key counts as an action. */
const codes = 'app-code-boxes *';
const questions = ['ion-modal', 'ion-popover', 'ion-alert', 'ion-action-sheet'];
const overlays = `${questions.join()}, ion-loading, ion-menu`;
const frames = `${overlays}, ion-toast, .ion-page`;
const controls = 'a[href], button, input, select, textarea, [tabindex]';
const fields = 'input, textarea';

/** Where the focus was: the element, its ancestors from the inside out, and the page or dialog that contains it. */
interface Place {
  control: HTMLElement;
  kind: string;
  around: { parent: Element; at: number }[];
  frame: Element | null;
}

/**
 * Moves the focus for people who use a keyboard or a screen reader:
 * - When a page opens, to its heading. The same happens when a page shows its next step, which the heading names in
 *   `data-step`.
 * - When the focused element disappears, to the previous element or to the one that took its place. This waits until
 *   the action that the key started has ended, and only happens if nothing else has the focus by then.
 */
export class FocusManager {
  private places: Place[] = [];
  /** The element on which the last key was pressed. Undefined after a tap. */
  private pressed?: Element;
  private isTapped = false;
  /** The page that has opened since the last key press, and whether it is new or the person has returned to it. */
  private opened?: { page: Element; isNew: boolean };
  /** All open pages, each with the element that opened it. */
  private way: { page: Element; opener?: HTMLElement }[] = [];
  /** The step that the page showed when the last key was pressed. */
  private step?: string;
  /** The work that was already running when a key was pressed. The index is the number of open dialogs. */
  private before: Promise<unknown>[][] = [];
  private timer?: ReturnType<typeof setTimeout>;
  private readonly changes = new MutationObserver(() => this.lookSoon());

  constructor() {
    const hear = <Name extends keyof DocumentEventMap>(
      name: Name,
      listener: (event: DocumentEventMap[Name]) => void,
    ) => document.addEventListener(name, listener, { capture: true, passive: true });
    hear('keydown', (event) => {
      this.isTapped = false;
      const isOfCode = event.target instanceof Element && event.target.matches(codes);
      if (acting.has(event.key) || isOfCode) {
        this.begin(event);
      } else {
        this.end();
      }
    });
    hear('pointerdown', () => {
      this.isTapped = true;
      this.end();
    });
    // Some screen readers click a button without a key event.
    hear('click', (event) => {
      if (event.isTrusted && !event.detail && !this.isTapped) {
        this.begin(event);
      }
    });
    hear('focusin', (event) => this.keep(event));
    this.way = [...document.querySelectorAll('.ion-page')].map((page) => ({ page }));
    document.addEventListener('ionViewDidEnter', ({ target }) => this.enter(target as Element), true);
  }

  private enter(page: Element): void {
    // Where pages stand side by side in an `ion-nav`, the first one belongs to the page around it.
    if (!page.matches('ion-router-outlet > *, ion-nav > :not(:first-child)')) return;

    const isNew = !this.way.some((step) => step.page === page);
    if (isNew) {
      this.way = this.way.filter((step) => step.page.isConnected);
      this.way.push({ page, opener: this.places.at(-1)?.control });
    }
    if (!this.pressed) return;

    this.opened = { page, isNew };
    this.lookSoon();
  }

  private begin({ target }: Event): void {
    this.pressed = target instanceof Element ? target : undefined;
    this.opened = undefined;
    const depth = openQuestions();
    this.before.length = depth;
    this.before[depth] = currentWork();
    // The page may show a dialog before it goes to the next step, so the current step is remembered here.
    this.step = stepInFront()?.dataset['step'] ?? this.step;
    // The delay starts again with each key.
    clearTimeout(this.timer);
    this.timer = undefined;
    this.changes.observe(document.body, {
      subtree: true,
      childList: true,
      attributes: true,
      attributeFilter: ['class', 'hidden'],
    });
  }

  /** Stops watching when the person does something else, so that the focus isn't moved away from there. */
  private end(): void {
    this.pressed = undefined;
    this.opened = undefined;
    this.changes.disconnect();
  }

  private keep(event: Event): void {
    const [control] = event.composedPath();
    if (!(control instanceof HTMLElement) || !(event.target instanceof Element)) return;
    this.places = this.places.filter(
      (place) => place.control !== control && (place.frame ?? place.control).isConnected,
    );
    this.places.push(placeOf(control, event.target));
    if (this.places.length > KEPT) {
      this.places.shift();
    }
  }

  private lookSoon(): void {
    if (this.timer) return;
    // By the next frame, the previous page is hidden.
    const timer = setTimeout(
      () =>
        requestAnimationFrame(() => {
          if (this.timer !== timer) return;
          this.timer = undefined;
          this.look();
        }),
      PAUSE,
    );
    this.timer = timer;
  }

  private look(): void {
    if (!this.pressed) return;
    if (this.opened) {
      const { page, isNew } = this.opened;
      const left =
        isNew || isElementVisible(this.pressed) ? [] : this.way.filter((step) => !step.page.isConnected);
      const { opener } = left.reverse().find((step) => isElementVisible(step.opener)) ?? {};
      this.goTo(page, opener ?? startOf(page));
      return;
    }

    const heading = stepInFront();
    if (heading && this.step !== undefined && heading.dataset['step'] !== this.step) {
      this.step = heading.dataset['step'];
      const { activeElement } = document;
      // The person is already typing in a field of the new step.
      if (activeElement !== this.pressed && activeElement?.matches(fields) && isElementVisible(activeElement))
        return;
      heading.tabIndex = -1;
      heading.focus();
      return;
    }
    if (!hasNoFocus()) return;

    const before = this.before[openQuestions()];
    const work = before ? currentWork().filter((one) => !before.includes(one)) : [];
    if (work.length) {
      void Promise.allSettled(work).then(() => this.lookSoon());
      return;
    }

    const last = this.places.at(-1);
    const spot = last?.around.find(({ parent }) => isElementVisible(parent));
    // A spinner has replaced the element for now. The element returns when the work has ended.
    if (spot?.parent.children[spot.at]?.matches('ion-spinner')) return;

    const next = isElementVisible(last?.control) ? undefined : findNext(this.places);
    // On a phone, focusing a field would open the keyboard over half of the screen.
    if (hasPhysicalKeyboard() || !next?.matches(fields)) {
      next?.focus();
    }
  }

  private goTo(page: Element, start?: HTMLElement): void {
    const { activeElement } = document;
    const overlay = isElementVisible(activeElement) && activeElement?.closest(overlays);
    // The dialog or menu that opened the page may still be closing.
    if (!start || (overlay && !overlay.contains(page))) return;

    this.opened = undefined;
    // The new page's step is the current one. Otherwise it would look like the next step of the previous page.
    this.step = stepInFront()?.dataset['step'] ?? this.step;
    // A person with a screen reader may already have moved on without a key.
    const isThere =
      isElementVisible(activeElement) && (page.contains(activeElement) || activeElement?.matches(fields));
    if (!isThere) {
      start.focus();
    }
  }
}

const allQuestions = () =>
  document.querySelectorAll(questions.map((kind) => `${kind}:not(.overlay-hidden)`).join());
/** The number of open dialogs, menus and alerts over the page. */
export const openQuestions = () => allQuestions().length;

/** The heading of the current step, if the page has steps. If a dialog is open, only its own steps count. */
function stepInFront(): HTMLElement | undefined {
  const question = [...allQuestions()].at(-1) ?? document;
  return [...question.querySelectorAll<HTMLElement>('[data-step]')].reverse().find(isElementVisible);
}

function placeOf(control: HTMLElement, host: Element): Place {
  const frame = host.closest(frames);
  const around: Place['around'] = [];
  for (let at = host; at !== frame && at.parentElement; at = at.parentElement) {
    around.push({ parent: at.parentElement, at: [...at.parentElement.children].indexOf(at) });
  }
  return { control, kind: host.localName, around, frame };
}

function findNext(places: readonly Place[]): HTMLElement | undefined {
  for (const place of [...places].reverse()) {
    if (isElementVisible(place.control)) return place.control;
    if (place.frame && isElementVisible(place.frame)) return besides(place) ?? startOf(place.frame);
  }
  return undefined;
}

/**
 * The element that took the place of a removed one, or the nearest one. In a list, this is the same button of the next
 * row.
 */
function besides({ around, kind }: Place): HTMLElement | undefined {
  for (const [level, { parent, at }] of around.entries()) {
    if (!isElementVisible(parent)) continue;
    const { children } = parent;
    const inner = around.slice(0, level).reverse();
    const alike = (row?: Element) => {
      const same = inner.reduce<Element | undefined>((part, step) => part?.children[step.at], row);
      return same?.localName === kind ? firstIn(same) : undefined;
    };
    const near = [children[at], children[at - 1]].map((row) => alike(row) ?? firstIn(row));
    const next = near.find(Boolean) ?? firstIn(parent);
    if (next) return next;
  }
  return undefined;
}

function startOf(page: Element): HTMLElement | undefined {
  const own = [...page.querySelectorAll('h1')].find(isElementVisible);
  const heading = page.matches('ion-nav > *') ? own : (headingOf(page) ?? own);
  if (heading) {
    heading.tabIndex = -1;
  }
  return heading;
}

/** The first element that can be focused. Ionic's components have the real button or link in their shadow root. */
function firstIn(part?: Element): HTMLElement | undefined {
  for (const element of part ? [part, ...part.querySelectorAll('*')] : []) {
    const own = element.matches(controls) ? element : element.shadowRoot?.querySelector('button, a[href]');
    if (own instanceof HTMLElement && own.tabIndex >= 0 && !own.matches(':disabled') && isElementVisible(own))
      return own;
  }
  return undefined;
}
