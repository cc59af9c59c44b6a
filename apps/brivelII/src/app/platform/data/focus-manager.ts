import { headingOf } from './heading';
import { isElementVisible } from './is-element-visible';
import { currentWork } from './pending-work';
import { hasNoFocus, hasPhysicalKeyboard } from './physical-keyboard';

/** In milliseconds. What closes gives the focus back by itself meanwhile. */
const PAUSE = 250;
const KEPT = 40;

/** By these something is done that may take away what has the focus. */
const acting = new Set(['Enter', ' ', 'Escape', 'Delete', 'Backspace']);
/** Here the last character does, whichever it is. */
const codes = 'app-code-boxes *';
const questions = ['ion-modal', 'ion-popover', 'ion-alert', 'ion-action-sheet'];
const overlays = `${questions.join()}, ion-loading, ion-menu`;
const frames = `${overlays}, ion-toast, .ion-page`;
const controls = 'a[href], button, input, select, textarea, [tabindex]';
const fields = 'input, textarea';

/** Where the focus was: the control, what it lies in from the inside out, and of what it was a part. */
interface Place {
  control: HTMLElement;
  kind: string;
  around: { parent: Element; at: number }[];
  frame: Element | null;
}

/**
 * The one who decides where people go on that use the keyboard or a screen reader:
 * - A page that they opened: at its heading. So does another step of the same page, which its heading names as `data-step`.
 * - What had the focus is gone: where they were before, or at what took its place. What they pressed may be at work for
 *   long, and the screen may move the focus itself meanwhile: so only once that has ended and nothing has the focus.
 */
export class FocusManager {
  private places: Place[] = [];
  /** What the last key met. Nothing after a tap. */
  private pressed?: Element;
  private isTapped = false;
  /** The page that has come since, or come back. */
  private opened?: { page: Element; isNew: boolean };
  /** All pages that came, and from where each was opened. */
  private way: { page: Element; opener?: HTMLElement }[] = [];
  /** The step that was in front when a key was pressed. */
  private step?: string;
  /** What was under way when a key was pressed: on the page, in a dialog on it, in one on that. */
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
    // Some screen readers press a button without a key.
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
    // Of the pages beside a table the first is a part of it.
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
    // A dialog may ask something before the step is done.
    this.step = stepInFront()?.dataset['step'] ?? this.step;
    // What this key does has its own time to give the focus back.
    clearTimeout(this.timer);
    this.timer = undefined;
    this.changes.observe(document.body, {
      subtree: true,
      childList: true,
      attributes: true,
      attributeFilter: ['class', 'hidden'],
    });
  }

  /** Whoever does something else meanwhile isn't called away from it. */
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
    // By the next frame the page that was left is hidden.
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
      // As on a new page.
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
    // It is back once that has ended.
    if (spot?.parent.children[spot.at]?.matches('ion-spinner')) return;

    const next = isElementVisible(last?.control) ? undefined : findNext(this.places);
    // A phone would cover half of it with its keyboard.
    if (hasPhysicalKeyboard() || !next?.matches(fields)) {
      next?.focus();
    }
  }

  private goTo(page: Element, start?: HTMLElement): void {
    const { activeElement } = document;
    const overlay = isElementVisible(activeElement) && activeElement?.closest(overlays);
    // What led there may still be closing.
    if (!start || (overlay && !overlay.contains(page))) return;

    this.opened = undefined;
    // It isn't another step of the page before.
    this.step = stepInFront()?.dataset['step'] ?? this.step;
    // Who uses a screen reader may have gone on meanwhile, without a key.
    const isThere =
      isElementVisible(activeElement) && (page.contains(activeElement) || activeElement?.matches(fields));
    if (!isThere) {
      start.focus();
    }
  }
}

const allQuestions = () =>
  document.querySelectorAll(questions.map((kind) => `${kind}:not(.overlay-hidden)`).join());
/** How many dialogs and other questions lie over the page. */
export const openQuestions = () => allQuestions().length;

/** The heading of a page that leads through several steps, unless something else has to be answered first. */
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

/** What came into its place, or is nearest to it: of the next row the same button. */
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

/** Ionic's controls hold the browser's own. */
function firstIn(part?: Element): HTMLElement | undefined {
  for (const element of part ? [part, ...part.querySelectorAll('*')] : []) {
    const own = element.matches(controls) ? element : element.shadowRoot?.querySelector('button, a[href]');
    if (own instanceof HTMLElement && own.tabIndex >= 0 && !own.matches(':disabled') && isElementVisible(own))
      return own;
  }
  return undefined;
}
