export interface Control {
  /** The value of the attribute `data-walk`, with which the element can be found for the next tap. */
  id: number;
  name: string;
  /**
   * Describes the element's structure. All rows of a list have the same description, so that only a few of them are
   * tapped.
   */
  structure: string;
  /** True for elements that are visible on every page, such as the tabs. */
  isOnEveryPage: boolean;
}

export interface PageState {
  pathname: string;
  /** The heading of the dialog on top. If it has no heading, the name of its element. Empty without a dialog. */
  dialog: string;
  dialogCount: number;
  /** How often the page has changed so far. Changes that only show that a button is being pressed aren't counted. */
  changeCount: number;
}

export interface PageWithControls extends PageState {
  controls: Control[];
}

export interface IdlePage extends PageState {
  /** The element that shows that the page is still loading. Empty if it has finished. */
  loadingElement: string;
  /** The element that is wider than the screen. Empty if there is none. */
  tooWideElement: string;
  toasts: string[];
  texts: string[];
}

declare global {
  interface Window {
    walk: {
      readControls: () => PageWithControls;
      waitUntilIdle: () => Promise<IdlePage>;
    };
  }
}

/** This function runs in the page, so it can't use anything outside itself. */
export function watchTaps(): void {
  const DIALOGS = [
    'ion-modal.show-modal',
    'ion-alert:not(.overlay-hidden)',
    'ion-action-sheet:not(.overlay-hidden)',
    'ion-popover:not(.overlay-hidden)',
    'ion-loading:not(.overlay-hidden)',
    'ion-picker:not(.overlay-hidden)',
    'ion-menu.show-menu',
    'dialog[open]',
  ].join();
  const CONTROLS =
    'button, a[href], ion-button, ion-item[button], ion-item.item-interactive, [role=button], [role=tab], [role=switch], [role=checkbox], ion-toggle, ion-checkbox, ion-segment-button, ion-select, summary';
  const LOADING_INDICATORS =
    'ion-skeleton-text, ion-loading:not(.overlay-hidden), ion-spinner, ion-progress-bar[type=indeterminate]';
  const MAX_WAIT_MS = 7000;
  /** After this time, a page that keeps changing counts as idle, because it may have an endless animation. */
  const MAX_ANIMATION_MS = 1500;
  /** A page is idle if it hasn't changed for this time. */
  const IDLE_MS = 120;

  let changeCount = 0;
  let lastChange = performance.now();
  let controlCount = 0;

  const observer = new MutationObserver((changes) => {
    const realChanges = changes.filter((change) => !isPress(change) && !isInVideo(change));
    if (realChanges.length > 0) {
      changeCount += realChanges.length;
      lastChange = performance.now();
    }
  });
  observer.observe(document, {
    subtree: true,
    childList: true,
    characterData: true,
    attributeOldValue: true,
  });
  document.addEventListener('input', () => changeCount++, true);
  document.addEventListener('scroll', () => changeCount++, true);

  window.walk = { readControls, waitUntilIdle };

  /** Whether a change only shows that a button is being pressed, or was made by `readControls()`. */
  function isPress({ type, target, attributeName, oldValue }: MutationRecord): boolean {
    if (type !== 'attributes') return false;

    const element = target as Element;
    if (attributeName === 'data-walk') return true;
    if (element.matches('ion-ripple-effect, html, body')) return true;
    if (attributeName !== 'class') return false;
    const previousClasses = removePressClasses(oldValue);
    const currentClasses = removePressClasses(element.getAttribute('class'));
    return previousClasses === currentClasses;
  }

  function removePressClasses(classes: string | null): string | undefined {
    return classes?.replace(/ ?ion-(activated|focused)/g, '');
  }

  /** Ignore videos, because their preview never stops changing. */
  function isInVideo({ target }: MutationRecord): boolean {
    const element = target instanceof Element ? target : target.parentElement;
    return !!element?.closest('[role=img]');
  }

  function isVisible(element: Element): boolean {
    const { width, height } = element.getBoundingClientRect();
    const hasSize = width > 0 && height > 0;
    const isOnHiddenPage = !!element.closest('.ion-page-hidden, .ion-page-invisible');
    return (
      hasSize &&
      !isOnHiddenPage &&
      element.checkVisibility({ visibilityProperty: true, opacityProperty: true })
    );
  }

  /** Returns the open dialogs. The one on top comes last. */
  function openDialogs(): Element[] {
    const zIndexOf = (element: Element) => Number(getComputedStyle(element).zIndex);
    const dialogs = [...document.querySelectorAll(DIALOGS)].filter(isVisible);
    return dialogs.sort((one, other) => zIndexOf(one) - zIndexOf(other));
  }

  function joinLines(text: string | null | undefined): string {
    return (text ?? '').replace(/\s+/g, ' ').trim();
  }

  /** Returns the name that a screen reader would read for a button or field. */
  function nameOf(element: Element): string {
    // Ionic's buttons move their label to an element in the shadow DOM.
    const shadowLabel = element.shadowRoot?.querySelector('[aria-label]')?.getAttribute('aria-label');
    const fieldLabel = (element as HTMLInputElement).labels?.[0]?.innerText;
    const innerLabel = element.querySelector('[aria-label], img[alt]')?.getAttribute('aria-label');
    const imageText = element.querySelector('img[alt]')?.getAttribute('alt');
    const labelId = element.getAttribute('aria-labelledby') ?? '';
    const names = [
      element.getAttribute('aria-label'),
      shadowLabel,
      (element as HTMLElement).innerText,
      fieldLabel,
      innerLabel,
      imageText,
      element.getAttribute('title'),
      document.getElementById(labelId)?.innerText,
    ];
    return joinLines(names.find((name) => !!name)).slice(0, 60);
  }

  /** Returns the names of an element and its three nearest parents, such as "ion-list>ion-item>div>button". */
  function structureOf(element: Element): string {
    const names: string[] = [];
    let current: Element | null = element;
    while (current && names.length < 4) {
      names.unshift(current.localName);
      current = current.parentElement;
    }
    return names.join('>');
  }

  function titleOf(dialog: Element | undefined): string {
    if (!dialog) return '';

    const content = dialog.querySelector(':scope > :is(.ion-page, .popover-viewport > *)');
    const heading = dialog.querySelector<HTMLElement>('ion-title, h1, h2, .alert-title, .action-sheet-title');
    const elementName = (content ?? dialog).localName;
    return `${elementName} ${joinLines(heading?.innerText).slice(0, 50)}`;
  }

  function readState(): PageState {
    const dialogs = openDialogs();
    return {
      pathname: location.pathname,
      dialog: titleOf(dialogs.at(-1)),
      dialogCount: dialogs.length,
      changeCount,
    };
  }

  /** Lists everything that can be tapped on the page. If a dialog is open, only what is in the dialog. */
  function readControls(): PageWithControls {
    const topDialog = openDialogs().at(-1);
    const elements = [...(topDialog ?? document.body).querySelectorAll(CONTROLS)].filter(isTappable);
    const controls = elements.map((element) => {
      const id = ++controlCount;
      element.setAttribute('data-walk', String(id));
      const isInPage = !!element.closest('ion-content, ion-header, ion-footer');
      return {
        id,
        name: nameOf(element),
        structure: structureOf(element),
        isOnEveryPage: !topDialog && !isInPage,
      };
    });
    return { ...readState(), controls };
  }

  function isTappable(element: Element): boolean {
    const isDisabled = element.matches(':disabled, [aria-disabled=true], .button-disabled, .item-disabled');
    const isInactive = !!element.closest('ion-toast, [aria-hidden=true], [inert]');
    const isInButton = !!element.parentElement?.closest('button, a[href], ion-button');
    return !isDisabled && !isInactive && !isInButton && isVisible(element);
  }

  /** Waits until the page has finished loading and doesn't change any more, but not forever. */
  async function waitUntilIdle(): Promise<IdlePage> {
    const start = performance.now();
    await pause(60);
    while (performance.now() - start < MAX_WAIT_MS) {
      const isUnchanged = performance.now() - lastChange > IDLE_MS;
      if (isUnchanged && !findLoadingIndicator()) break;

      await pause(40);
      const hasWaitedLong = performance.now() - start > MAX_ANIMATION_MS;
      if (hasWaitedLong && !findLoadingIndicator()) break;
    }

    const loadingIndicator = findLoadingIndicator();
    const tooWideContent = findTooWideContent();
    const toasts = [...document.querySelectorAll<HTMLElement & { message?: string }>('ion-toast')];
    return {
      ...readState(),
      loadingElement: loadingIndicator ? structureOf(loadingIndicator) : '',
      tooWideElement: tooWideContent ? `${location.pathname} ${structureOf(tooWideContent)}` : '',
      toasts: toasts.map(({ message }) => joinLines(message)),
      texts: visibleTexts(),
    };
  }

  function pause(milliseconds: number): Promise<void> {
    return new Promise((resolve) => setTimeout(resolve, milliseconds));
  }

  /**
   * Only looks at the visible part of the page, because content further down is loaded later. If a dialog is open, it
   * only looks at the dialog.
   */
  function findLoadingIndicator(): Element | undefined {
    const topDialog = openDialogs().at(-1);
    const indicators = [...(topDialog ?? document).querySelectorAll(LOADING_INDICATORS)];
    if (topDialog?.matches(LOADING_INDICATORS)) {
      indicators.push(topDialog);
    }
    return indicators.find(
      (indicator) => isVisible(indicator) && indicator.getBoundingClientRect().top < innerHeight,
    );
  }

  function findTooWideContent(): Element | undefined {
    const contents = [...document.querySelectorAll('ion-content')].filter(isVisible);
    return contents.find((content) => {
      const scrollElement = content.shadowRoot?.querySelector('.inner-scroll');
      return scrollElement && scrollElement.scrollWidth > scrollElement.clientWidth + 2;
    });
  }

  function visibleTexts(): string[] {
    const texts = new Set<string>();
    const walker = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
    while (walker.nextNode()) {
      const text = joinLines(walker.currentNode.nodeValue);
      const parent = walker.currentNode.parentElement;
      const isCode = !!parent?.closest('script, style');
      if (parent && text.length > 2 && !isCode && isVisible(parent)) {
        texts.add(text);
      }
    }
    return [...texts];
  }
}
