import { inject, Service } from '@angular/core';
import { Capacitor, type PluginListenerHandle, registerPlugin } from '@capacitor/core';
import { EMPTY, Observable } from 'rxjs';
import { PlatformService } from './platform.service';

interface LinkPlugin {
  addListener(event: string, listener: (link: { url: string }) => void): Promise<PluginListenerHandle>;
}

/**
 * Emits links to the app that the person opened in another app. Only phones need this, because a browser opens them as
 * pages.
 */
@Service()
export class OpenedLinksService {
  private readonly isNative = inject(PlatformService).isNative;

  /** Links to the app's domain, or with its own URL scheme. */
  readonly links = this.linksFromPlugin('App', 'appUrlOpen');
  /** Links that also work if the person has to install the app first. */
  readonly dynamicLinks = this.linksFromPlugin('DynamicLinks', 'deepLinkOpen');

  private linksFromPlugin(pluginName: string, eventName: string): Observable<string> {
    if (!this.isNative || !Capacitor.isPluginAvailable(pluginName)) return EMPTY;

    return new Observable((links) => {
      const plugin = registerPlugin<LinkPlugin>(pluginName);
      const listener = plugin.addListener(eventName, ({ url }) => links.next(url));
      return () => {
        void listener.then((handle) => handle.remove());
      };
    });
  }
}
