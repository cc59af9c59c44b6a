import { waitForRetry } from '@app/session/data/app-error-handler';
import { addIcons } from 'ionicons';

type Icon = HTMLElement & { name?: string; icon?: unknown; src?: string; loadIcon(): void };

let allIconsLoading: Promise<void> | undefined;

/** Loads the icons of all pages. The tabs' page already has those of home. */
export function loadAllIcons(): Promise<void> {
  allIconsLoading ??= importAllIcons();
  return allIconsLoading;
}

async function importAllIcons(): Promise<void> {
  try {
    const icons = await import('./all-icons');
    addIcons({ ...icons });
  } catch (error) {
    await waitForRetry(error);
    await importAllIcons();
  }
}

void customElements.whenDefined('ion-icon').then((icon) => {
  const { loadIcon } = icon.prototype as Icon;
  icon.prototype.loadIcon = function (this: Icon) {
    const { map } = (window as unknown as { Ionicons: { map: Map<string, string> } }).Ionicons;
    // Some of Ionic's own components set the name of an icon as `icon`, which usually contains the drawing itself.
    const { name = this.icon, src } = this;
    const isNamed = !src && typeof name === 'string' && /^[\w-]+$/.test(name);
    if (!isNamed || map.has(name)) {
      loadIcon.call(this);
    } else {
      void loadAllIcons().then(() => loadIcon.call(this));
    }
  };
});
