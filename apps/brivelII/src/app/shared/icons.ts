import { waitForRetry } from '@app/session/data/app-error-handler';
import { addIcons } from 'ionicons';

type Icon = HTMLElement & {
  name?: string;
  icon?: unknown;
  src?: string;
  sanitize: boolean;
  loadIcon(): void;
};

let homeIconsLoading: Promise<void> | undefined;
let allIconsLoading: Promise<void> | undefined;

/** Loads the icons of all pages. */
export function loadAllIcons(): Promise<void> {
  allIconsLoading ??= importIcons(() => import('./all-icons'));
  return allIconsLoading;
}

/** Loads icons until this one is there. Most pages need only those of home, which are a small part of all. */
async function loadIconNamed(name: string): Promise<void> {
  homeIconsLoading ??= importIcons(() => import('./home-icons'));
  await homeIconsLoading;
  if (!isIconLoaded(name)) {
    await loadAllIcons();
  }
}

async function importIcons(importSet: () => Promise<Record<string, string>>): Promise<void> {
  try {
    const icons = await importSet();
    addIcons({ ...icons });
  } catch (error) {
    await waitForRetry(error);
    await importIcons(importSet);
  }
}

function isIconLoaded(name: string): boolean {
  const { Ionicons } = window as { Ionicons?: { map: Map<string, string> } };
  return !!Ionicons?.map.has(name);
}

void customElements.whenDefined('ion-icon').then((icon) => {
  const { loadIcon } = icon.prototype as Icon;
  icon.prototype.loadIcon = function (this: Icon) {
    // Some of Ionic's own components set the name of an icon as `icon`, which usually contains the drawing itself.
    const { name = this.icon, src } = this;
    const isNamed = !src && typeof name === 'string' && /^[\w-]+$/.test(name);
    // The drawings of named icons come with the app. Checking them for scripts takes long on a slow phone.
    this.sanitize = !isNamed;
    if (!isNamed || isIconLoaded(name)) {
      loadIcon.call(this);
    } else {
      void loadIconNamed(name).then(() => loadIcon.call(this));
    }
  };
});
