export interface Control {
  /** The number with which the element can be found for the next tap. */
  at: number;
  name: string;
  /**
   * Describes the element's structure. All rows of a list have the same description, so that only a few of them are
   * tapped.
   */
  kind: string;
  /** True for elements that are visible on every page, such as the tabs. */
  everywhere: boolean;
}

interface Seen {
  pathname: string;
  /** The heading of the dialog on top. If it has no heading, the name of its element. */
  layer: string;
  layers: number;
  /** How often the page has changed so far. Changes that only show that a button is being pressed aren't counted. */
  changes: number;
  controls: Control[];
}

interface Rest extends Omit<Seen, 'controls'> {
  loading: string;
  wider: string;
  toasts: string[];
  texts: string[];
}

declare global {
  interface Window {
    walk: { look: () => Seen; rest: () => Promise<Rest> };
  }
}

/** This function runs in the page, so it can't use anything outside itself. */
export function watchTaps(): void {
  const overlays = [
    'ion-modal.show-modal',
    ...['ion-alert', 'ion-action-sheet', 'ion-popover', 'ion-loading', 'ion-picker'].map(
      (name) => `${name}:not(.overlay-hidden)`,
    ),
    'ion-menu.show-menu',
    'dialog[open]',
  ].join();
  const tappable =
    'button, a[href], ion-button, ion-item[button], ion-item.item-interactive, [role=button], [role=tab], [role=switch], [role=checkbox], ion-toggle, ion-checkbox, ion-segment-button, ion-select, summary';
  const waits =
    'ion-skeleton-text, ion-loading:not(.overlay-hidden), ion-spinner, ion-progress-bar[type=indeterminate]';

  let changes = 0;
  let last = performance.now();
  const withoutPress = (classes: string | null) => classes?.replace(/ ?ion-(activated|focused)/g, '');
  const isPress = ({ type, target, attributeName, oldValue }: MutationRecord) =>
    type === 'attributes' &&
    (attributeName === 'data-walk' ||
      (target as Element).matches('ion-ripple-effect, html, body') ||
      (attributeName === 'class' &&
        withoutPress((target as Element).getAttribute('class')) === withoutPress(oldValue)));
  // Ignore videos, because their preview never stops changing.
  const isFilm = ({ target }: MutationRecord) =>
    !!(target instanceof Element ? target : target.parentElement)?.closest('[role=img]');
  const observer = new MutationObserver((records) => {
    const real = records.filter((record) => !isPress(record) && !isFilm(record));
    if (!real.length) return;
    changes += real.length;
    last = performance.now();
  });
  observer.observe(document, {
    subtree: true,
    childList: true,
    characterData: true,
    attributeOldValue: true,
  });
  document.addEventListener('input', () => changes++, true);
  document.addEventListener('scroll', () => changes++, true);

  const isSeen = (one: Element) => {
    const { width, height } = one.getBoundingClientRect();
    return (
      width > 0 &&
      height > 0 &&
      one.checkVisibility({ visibilityProperty: true, opacityProperty: true }) &&
      !one.closest('.ion-page-hidden, .ion-page-invisible')
    );
  };
  const open = () =>
    [...document.querySelectorAll(overlays)]
      .filter(isSeen)
      .sort((one, other) => Number(getComputedStyle(one).zIndex) - Number(getComputedStyle(other).zIndex));
  const inLine = (words: string | null | undefined) => (words ?? '').replace(/\s+/g, ' ').trim();
  const nameOf = (one: Element) =>
    inLine(
      one.getAttribute('aria-label') ||
        // Ionic's buttons move their label to an element in the shadow DOM.
        one.shadowRoot?.querySelector('[aria-label]')?.getAttribute('aria-label') ||
        (one as HTMLElement).innerText ||
        (one as HTMLInputElement).labels?.[0]?.innerText ||
        one.querySelector('[aria-label], img[alt]')?.getAttribute('aria-label') ||
        one.querySelector('img[alt]')?.getAttribute('alt') ||
        one.getAttribute('title') ||
        document.getElementById(one.getAttribute('aria-labelledby') ?? '')?.innerText,
    ).slice(0, 60);
  const kindOf = (one: Element) => {
    const way: string[] = [];
    for (let at: Element | null = one; at && way.length < 4; at = at.parentElement) {
      way.unshift(at.localName);
    }
    return way.join('>');
  };
  const titleOf = (layer: Element | undefined) => {
    if (!layer) return '';
    const content = layer.querySelector(':scope > :is(.ion-page, .popover-viewport > *)')?.localName;
    const heading = layer.querySelector('ion-title, h1, h2, .alert-title, .action-sheet-title');
    return `${content ?? layer.localName} ${inLine((heading as HTMLElement | null)?.innerText).slice(0, 50)}`;
  };
  const state = () => {
    const layers = open();
    return {
      pathname: location.pathname,
      layer: titleOf(layers.at(-1)),
      layers: layers.length,
      changes,
    };
  };
  let marks = 0;

  window.walk = {
    look: () => {
      const top = open().at(-1);
      const found = [...(top ?? document.body).querySelectorAll(tappable)]
        .filter((one) => isSeen(one) && !one.closest('ion-toast, [aria-hidden=true], [inert]'))
        .filter((one) => !one.parentElement?.closest('button, a[href], ion-button'))
        .filter((one) => !one.matches(':disabled, [aria-disabled=true], .button-disabled, .item-disabled'));
      const controls = found.map((one) => {
        const at = ++marks;
        one.setAttribute('data-walk', String(at));
        const everywhere = !top && !one.closest('ion-content, ion-header, ion-footer');
        return { at, name: nameOf(one), kind: kindOf(one), everywhere };
      });
      return { ...state(), controls };
    },
    rest: async () => {
      const start = performance.now();
      // Only look at the visible part of the page, because content further down is loaded later. If a dialog is open,
      // only look at the dialog.
      const isWaiting = () => {
        const top = open().at(-1);
        return [...(top ?? document).querySelectorAll(waits), ...(top?.matches(waits) ? [top] : [])].find(
          (one) => isSeen(one) && one.getBoundingClientRect().top < innerHeight,
        );
      };
      await new Promise((done) => setTimeout(done, 60));
      while (performance.now() - start < 7000) {
        const quiet = performance.now() - last;
        if (quiet > 120 && !isWaiting()) break;
        // Don't wait forever, because an endless animation keeps changing the page.
        await new Promise((done) => setTimeout(done, 40));
        if (performance.now() - start > 1500 && !isWaiting()) break;
      }
      const waiting = isWaiting();
      const texts = new Set<string>();
      const walker = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
      while (walker.nextNode()) {
        const words = inLine(walker.currentNode.nodeValue);
        const parent = walker.currentNode.parentElement;
        if (words.length > 2 && parent && !parent.closest('script, style') && isSeen(parent)) {
          texts.add(words);
        }
      }
      const wide = [...document.querySelectorAll('ion-content')].filter(isSeen).find((one) => {
        const scroll = one.shadowRoot?.querySelector('.inner-scroll');
        return scroll && scroll.scrollWidth > scroll.clientWidth + 2;
      });
      return {
        ...state(),
        loading: waiting ? `${kindOf(waiting)}` : '',
        wider: wide ? `${location.pathname} ${kindOf(wide)}` : '',
        toasts: [...document.querySelectorAll('ion-toast')].map((toast) =>
          inLine((toast as HTMLElement & { message?: string }).message),
        ),
        texts: [...texts],
      };
    },
  };
}
