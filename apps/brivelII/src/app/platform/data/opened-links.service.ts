import { inject, Injectable } from '@angular/core';
import { Capacitor, type PluginListenerHandle, registerPlugin } from '@capacitor/core';
import { EMPTY, Observable } from 'rxjs';
import { PlatformService } from './platform.service';

interface LinkPlugin {
  addListener(event: string, listener: (link: { url: string }) => void): Promise<PluginListenerHandle>;
}

/** Addresses that somebody opened outside the app and the device hands to it. A browser opens them as pages. */
@Injectable({ providedIn: 'root' })
export class OpenedLinksService {
  private readonly isNative = inject(PlatformService).isNative;

  /** Links to the product's domain, and those that begin with a scheme of the app's own. */
  readonly links = this.listen('App', 'appUrlOpen');
  /** Links that also survive the installation of the app. */
  readonly dynamicLinks = this.listen('DynamicLinks', 'deepLinkOpen');

  private listen(name: string, event: string): Observable<string> {
    if (!this.isNative || !Capacitor.isPluginAvailable(name)) return EMPTY;
    return new Observable((links) => {
      const listening = registerPlugin<LinkPlugin>(name).addListener(event, ({ url }) => links.next(url));
      return () => void listening.then((handle) => handle.remove());
    });
  }
}
