import { waitForRetry } from '@app/session/data/app-error-handler';
import { addIcons } from 'ionicons';
import * as homeIcons from './home-icons';

type Icon = HTMLElement & { name?: string; icon?: unknown; src?: string; loadIcon(): void };

let others: Promise<void> | undefined;

/** Brings the drawings that home doesn't show. */
export function loadAllIcons(): Promise<void> {
  others ??= import('./all-icons').then(
    (drawings) => addIcons({ ...drawings }),
    async (error) => {
      await waitForRetry(error);
      others = undefined;
      return loadAllIcons();
    },
  );
  return others;
}

addIcons(homeIcons);

void customElements.whenDefined('ion-icon').then((icon) => {
  const { loadIcon } = icon.prototype as Icon;
  icon.prototype.loadIcon = function (this: Icon) {
    const { map } = (window as unknown as { Ionicons: { map: Map<string, string> } }).Ionicons;
    // Ionic's own elements give a name as the icon, where others have the drawing.
    const { name = this.icon, src } = this;
    const isNamed = !src && typeof name === 'string' && /^[\w-]+$/.test(name);
    if (!isNamed || map.has(name)) {
      loadIcon.call(this);
    } else {
      void loadAllIcons().then(() => loadIcon.call(this));
    }
  };
});
