import { isShown } from './is-shown';
import { hasNoFocus, typesWithKeys } from './keyboard-at-hand';

/** In milliseconds. What closes gives the focus back by itself meanwhile, and screens may choose where it goes. */
const PAUSE = 800;
const KEPT = 12;

/** By these something is done that may take away what has the focus. */
const acting = new Set(['Enter', ' ', 'Escape', 'Delete', 'Backspace']);
const frames =
  'ion-modal, ion-popover, ion-alert, ion-action-sheet, ion-loading, ion-toast, ion-menu, .ion-page';
const controls = 'a[href], button, input, select, textarea, [tabindex]';

/** Where the focus was: the control, what it lies in from the inside out, and of what it was a part. */
interface Place {
  control: HTMLElement;
  around: { parent: Element; at: number }[];
  frame: Element | null;
  /** That holds the page, and after it the next one. */
  outlet: Element | null;
}

/**
 * Whoever uses the keyboard goes on near what they had before them when it is gone: at the next entry of a list after
 * one was deleted, on the page that came in place of another, or at the button that had led there.
 */
export function keepPlace(): void {
  const places: Place[] = [];
  let timer: ReturnType<typeof setTimeout> | undefined;

  const isGone = () => {
    const last = places.at(-1);
    return !!last && hasNoFocus() && !isShown(last.control);
  };
  const look = () => {
    timer = undefined;
    const next = isGone() ? findNext(places) : undefined;
    // A phone would cover half of it with its keyboard.
    if (typesWithKeys() || !next?.matches('input, textarea')) next?.focus();
  };
  const lookSoon = () => (timer ??= setTimeout(look, PAUSE));
  const changes = new MutationObserver(lookSoon);

  const hear = (name: string, listener: (event: Event) => void) =>
    document.addEventListener(name, listener, { capture: true, passive: true });
  hear('keydown', (event) => {
    changes.disconnect();
    if (!acting.has((event as KeyboardEvent).key)) return;
    // What this key does has its own time to give the focus back.
    clearTimeout(timer);
    timer = undefined;
    changes.observe(document.body, {
      ...{ subtree: true, childList: true },
      ...{ attributes: true, attributeFilter: ['class', 'hidden'] },
    });
  });
  hear('pointerdown', () => changes.disconnect());
  hear('focusin', (event) => {
    const [control] = event.composedPath();
    if (!(control instanceof HTMLElement) || !(event.target instanceof Element)) return;
    const known = places.findIndex((place) => place.control === control);
    if (known >= 0) places.splice(known, 1);
    places.push(placeOf(control, event.target));
    if (places.length > KEPT) places.shift();
  });
}

function placeOf(control: HTMLElement, host: Element): Place {
  const frame = host.closest(frames);
  const around: Place['around'] = [];
  for (let at = host; at !== frame && at.parentElement; at = at.parentElement)
    around.push({ parent: at.parentElement, at: [...at.parentElement.children].indexOf(at) });
  const outlet = frame?.matches('.ion-page') ? frame.parentElement : null;
  return { control, around, frame, outlet };
}

function findNext(places: readonly Place[]): HTMLElement | undefined {
  const latest = [...places].reverse();
  for (const { control, around, outlet, frame } of latest) {
    if (isShown(control)) return control;
    if (frame && isShown(frame)) return besides(around) ?? headingOf(frame);
    const page = isShown(outlet) && [...(outlet?.children ?? [])].reverse().find(isShown);
    if (!page) continue;
    const known = latest.find((place) => page.contains(place.frame) && isShown(place.control));
    return known?.control ?? headingOf(page);
  }
  return undefined;
}

/** What came into its place, or is nearest to it. */
function besides(around: Place['around']): HTMLElement | undefined {
  for (const { parent, at } of around) {
    if (!isShown(parent)) continue;
    const { children } = parent;
    const next = firstIn(children[at]) ?? firstIn(children[at - 1]) ?? firstIn(parent);
    if (next) return next;
  }
  return undefined;
}

function headingOf(page: Element): HTMLElement | undefined {
  const heading = [...page.querySelectorAll('h1')].find(isShown);
  if (heading) heading.tabIndex = -1;
  return heading ?? firstIn(page);
}

/** Ionic's controls hold the browser's own. */
function firstIn(part?: Element): HTMLElement | undefined {
  for (const element of part ? [part, ...part.querySelectorAll('*')] : []) {
    const own = element.matches(controls) ? element : element.shadowRoot?.querySelector('button, a[href]');
    if (own instanceof HTMLElement && own.tabIndex >= 0 && !own.matches(':disabled') && isShown(own))
      return own;
  }
  return undefined;
}
