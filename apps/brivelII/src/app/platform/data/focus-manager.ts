import { findPageHeading } from './heading';
import { isElementVisible } from './is-element-visible';
import { getPendingWork } from './pending-work';
import { hasPhysicalKeyboard, isNothingFocused } from './physical-keyboard';

/** The delay in milliseconds before the focus is checked. Until then, a closing dialog may restore it by itself. */
const FOCUS_CHECK_DELAY_MS = 250;
const MAX_FOCUS_HISTORY = 40;

/** Keys that can remove the element that has the focus, for example by closing a dialog or deleting a row. */
const ACTION_KEYS = new Set(['Enter', ' ', 'Escape', 'Delete', 'Backspace']);
/** In the fields for a code, the last digit submits the form, so every key counts as an action. */
const CODE_FIELD = 'app-code-boxes *';
const DIALOG_TAGS = ['ion-modal', 'ion-popover', 'ion-alert', 'ion-action-sheet'];
const OVERLAYS = `${DIALOG_TAGS.join()}, ion-loading, ion-menu`;
const CONTAINERS = `${OVERLAYS}, ion-toast, .ion-page`;
const FOCUSABLE = 'a[href], button, input, select, textarea, [tabindex]';
const TEXT_FIELDS = 'input, textarea';

/** Where the focus was: the element, its ancestors from the inside out, and the page or dialog that contains it. */
interface FocusedElement {
  element: HTMLElement;
  tagName: string;
  ancestors: { parent: Element; at: number }[];
  container: Element | null;
}

/**
 * Moves the focus for people who use a keyboard or a screen reader:
 * - When a page opens, to its heading. The same happens when a page shows its next step, which the heading names in
 *   `data-step`.
 * - When the focused element disappears, to the previous element or to the one that took its place. This waits until
 *   the action that the key started has ended, and only happens if nothing else has the focus by then.
 */
export class FocusManager {
  private focusHistory: FocusedElement[] = [];
  /** The element on which the last key was pressed. Undefined after a tap. */
  private lastKeyTarget?: Element;
  private isPointerUsed = false;
  /** The page that has opened since the last key press, and whether it is new or the person has returned to it. */
  private openedPage?: { page: Element; isNew: boolean };
  /** All open pages, each with the element that opened it. */
  private openPages: { page: Element; opener?: HTMLElement }[] = [];
  /** The step that the page showed when the last key was pressed. */
  private currentStep?: string;
  /** The work that was already running when a key was pressed. The index is the number of open dialogs. */
  private workBeforeKey: Promise<unknown>[][] = [];
  private checkTimer?: ReturnType<typeof setTimeout>;
  private readonly pageObserver = new MutationObserver(() => this.scheduleFocusCheck());

  constructor() {
    const hear = <Name extends keyof DocumentEventMap>(
      name: Name,
      listener: (event: DocumentEventMap[Name]) => void,
    ) => document.addEventListener(name, listener, { capture: true, passive: true });
    hear('keydown', (event) => {
      this.isPointerUsed = false;
      const isOfCode = event.target instanceof Element && event.target.matches(CODE_FIELD);
      if (ACTION_KEYS.has(event.key) || isOfCode) {
        this.startWatching(event);
      } else {
        this.stopWatching();
      }
    });
    hear('pointerdown', () => {
      this.isPointerUsed = true;
      this.stopWatching();
    });
    // Some screen readers click a button without a key event.
    hear('click', (event) => {
      if (event.isTrusted && !event.detail && !this.isPointerUsed) {
        this.startWatching(event);
      }
    });
    hear('focusin', (event) => this.rememberFocus(event));
    this.openPages = [...document.querySelectorAll('.ion-page')].map((page) => ({ page }));
    document.addEventListener(
      'ionViewDidEnter',
      ({ target }) => this.handleOpenedPage(target as Element),
      true,
    );
  }

  private handleOpenedPage(page: Element): void {
    // Where pages stand side by side in an `ion-nav`, the first one belongs to the page around it.
    if (!page.matches('ion-router-outlet > *, ion-nav > :not(:first-child)')) return;

    const isNew = !this.openPages.some((step) => step.page === page);
    if (isNew) {
      this.openPages = this.openPages.filter((step) => step.page.isConnected);
      this.openPages.push({ page, opener: this.focusHistory.at(-1)?.element });
    }
    if (!this.lastKeyTarget) return;

    this.openedPage = { page, isNew };
    this.scheduleFocusCheck();
  }

  private startWatching({ target }: Event): void {
    this.lastKeyTarget = target instanceof Element ? target : undefined;
    this.openedPage = undefined;
    const depth = countOpenDialogs();
    this.workBeforeKey.length = depth;
    this.workBeforeKey[depth] = getPendingWork();
    // The page may show a dialog before it goes to the next step, so the current step is remembered here.
    this.currentStep = findStepHeading()?.dataset['step'] ?? this.currentStep;
    // The delay starts again with each key.
    clearTimeout(this.checkTimer);
    this.checkTimer = undefined;
    this.pageObserver.observe(document.body, {
      subtree: true,
      childList: true,
      attributes: true,
      attributeFilter: ['class', 'hidden'],
    });
  }

  /** Stops watching when the person does something else, so that the focus isn't moved away from there. */
  private stopWatching(): void {
    this.lastKeyTarget = undefined;
    this.openedPage = undefined;
    this.pageObserver.disconnect();
  }

  private rememberFocus(event: Event): void {
    const [control] = event.composedPath();
    if (!(control instanceof HTMLElement) || !(event.target instanceof Element)) return;
    this.focusHistory = this.focusHistory.filter(
      (place) => place.element !== control && (place.container ?? place.element).isConnected,
    );
    this.focusHistory.push(describeFocusedElement(control, event.target));
    if (this.focusHistory.length > MAX_FOCUS_HISTORY) {
      this.focusHistory.shift();
    }
  }

  private scheduleFocusCheck(): void {
    if (this.checkTimer) return;
    // By the next frame, the previous page is hidden.
    const timer = setTimeout(
      () =>
        requestAnimationFrame(() => {
          if (this.checkTimer !== timer) return;
          this.checkTimer = undefined;
          this.checkFocus();
        }),
      FOCUS_CHECK_DELAY_MS,
    );
    this.checkTimer = timer;
  }

  private checkFocus(): void {
    if (!this.lastKeyTarget) return;
    if (this.openedPage) {
      const { page, isNew } = this.openedPage;
      const left =
        isNew || isElementVisible(this.lastKeyTarget)
          ? []
          : this.openPages.filter((step) => !step.page.isConnected);
      const { opener } = left.reverse().find((step) => isElementVisible(step.opener)) ?? {};
      this.focusOpenedPage(page, opener ?? findFocusableHeading(page));
      return;
    }

    const heading = findStepHeading();
    if (heading && this.currentStep !== undefined && heading.dataset['step'] !== this.currentStep) {
      this.currentStep = heading.dataset['step'];
      const { activeElement } = document;
      // The person is already typing in a field of the new step.
      if (
        activeElement !== this.lastKeyTarget &&
        activeElement?.matches(TEXT_FIELDS) &&
        isElementVisible(activeElement)
      )
        return;
      heading.tabIndex = -1;
      heading.focus();
      return;
    }
    if (!isNothingFocused()) return;

    const before = this.workBeforeKey[countOpenDialogs()];
    const work = before ? getPendingWork().filter((one) => !before.includes(one)) : [];
    if (work.length) {
      void Promise.allSettled(work).then(() => this.scheduleFocusCheck());
      return;
    }

    const last = this.focusHistory.at(-1);
    const spot = last?.ancestors.find(({ parent }) => isElementVisible(parent));
    // A spinner has replaced the element for now. The element returns when the work has ended.
    if (spot?.parent.children[spot.at]?.matches('ion-spinner')) return;

    const next = isElementVisible(last?.element) ? undefined : findElementToFocus(this.focusHistory);
    // On a phone, focusing a field would open the keyboard over half of the screen.
    if (hasPhysicalKeyboard() || !next?.matches(TEXT_FIELDS)) {
      next?.focus();
    }
  }

  private focusOpenedPage(page: Element, start?: HTMLElement): void {
    const { activeElement } = document;
    const overlay = isElementVisible(activeElement) && activeElement?.closest(OVERLAYS);
    // The dialog or menu that opened the page may still be closing.
    if (!start || (overlay && !overlay.contains(page))) return;

    this.openedPage = undefined;
    // The new page's step is the current one. Otherwise it would look like the next step of the previous page.
    this.currentStep = findStepHeading()?.dataset['step'] ?? this.currentStep;
    // A person with a screen reader may already have moved on without a key.
    const isThere =
      isElementVisible(activeElement) &&
      (page.contains(activeElement) || activeElement?.matches(TEXT_FIELDS));
    if (!isThere) {
      start.focus();
    }
  }
}

const findOpenDialogs = () =>
  document.querySelectorAll(DIALOG_TAGS.map((kind) => `${kind}:not(.overlay-hidden)`).join());
/** The number of open dialogs, menus and alerts over the page. */
export const countOpenDialogs = () => findOpenDialogs().length;

/** The heading of the current step, if the page has steps. If a dialog is open, only its own steps count. */
function findStepHeading(): HTMLElement | undefined {
  const question = [...findOpenDialogs()].at(-1) ?? document;
  return [...question.querySelectorAll<HTMLElement>('[data-step]')].reverse().find(isElementVisible);
}

function describeFocusedElement(control: HTMLElement, host: Element): FocusedElement {
  const frame = host.closest(CONTAINERS);
  const around: FocusedElement['ancestors'] = [];
  for (let at = host; at !== frame && at.parentElement; at = at.parentElement) {
    around.push({ parent: at.parentElement, at: [...at.parentElement.children].indexOf(at) });
  }
  return { element: control, tagName: host.localName, ancestors: around, container: frame };
}

function findElementToFocus(places: readonly FocusedElement[]): HTMLElement | undefined {
  for (const place of [...places].reverse()) {
    if (isElementVisible(place.element)) return place.element;
    if (place.container && isElementVisible(place.container))
      return findReplacement(place) ?? findFocusableHeading(place.container);
  }
  return undefined;
}

/**
 * The element that took the place of a removed one, or the nearest one. In a list, this is the same button of the next
 * row.
 */
function findReplacement({ ancestors, tagName }: FocusedElement): HTMLElement | undefined {
  for (const [level, { parent, at }] of ancestors.entries()) {
    if (!isElementVisible(parent)) continue;
    const { children } = parent;
    const inner = ancestors.slice(0, level).reverse();
    const alike = (row?: Element) => {
      const same = inner.reduce<Element | undefined>((part, step) => part?.children[step.at], row);
      return same?.localName === tagName ? findFirstFocusable(same) : undefined;
    };
    const near = [children[at], children[at - 1]].map((row) => alike(row) ?? findFirstFocusable(row));
    const next = near.find(Boolean) ?? findFirstFocusable(parent);
    if (next) return next;
  }
  return undefined;
}

function findFocusableHeading(page: Element): HTMLElement | undefined {
  const own = [...page.querySelectorAll('h1')].find(isElementVisible);
  const heading = page.matches('ion-nav > *') ? own : (findPageHeading(page) ?? own);
  if (heading) {
    heading.tabIndex = -1;
  }
  return heading;
}

/** The first element that can be focused. Ionic's components have the real button or link in their shadow root. */
function findFirstFocusable(part?: Element): HTMLElement | undefined {
  for (const element of part ? [part, ...part.querySelectorAll('*')] : []) {
    const own = element.matches(FOCUSABLE) ? element : element.shadowRoot?.querySelector('button, a[href]');
    if (own instanceof HTMLElement && own.tabIndex >= 0 && !own.matches(':disabled') && isElementVisible(own))
      return own;
  }
  return undefined;
}
