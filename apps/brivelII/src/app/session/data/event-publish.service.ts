import { inject, Injectable, Injector } from '@angular/core';

/**
 * Recognises an automated browser that makes a picture of the page. In it, nothing is synced, and no questions appear.
 */
@Injectable({ providedIn: 'root' })
export class EventPublishService {
  private readonly injector = inject(Injector);

  showPuppet(): boolean {
    return navigator.webdriver || /pr=true|pr%3Ftrue|ss=true/.test(location.search);
  }

  isOnPuppet(): boolean {
    const { search } = location;
    const isLocalServer = search.includes('localhost:8100');
    const isMarked = search.includes('pr=true') && !isLocalServer;
    return navigator.webdriver || isMarked || /pr%3Ftrue|ss=true/.test(search);
  }

  /**
   * Signs the automated browser in as a member, to show an event. If somebody is already signed in, nothing changes.
   */
  async initPuppet(
    uaId: number,
    userHash: string,
    clubCode: string,
    eventFixtureId: number,
    e: string,
  ): Promise<true> {
    const { GuestSignInService } = await import('./guest-sign-in.service');
    await this.injector
      .get(GuestSignInService)
      .initLoginPuppet({ uaId, userHash, clubCode, eventFixtureId, e });
    return true;
  }

  /** Loads a stylesheet. It replaces the one with the same id. */
  loadStyle(href: string, id: string): void {
    const element = document.getElementById(id);
    const link = element instanceof HTMLLinkElement ? element : document.createElement('link');
    Object.assign(link, { id, rel: 'stylesheet', href });
    if (!element) {
      document.head.append(link);
    }
  }

  addStyle(css: string): void {
    const style = document.createElement('style');
    style.textContent = css;
    document.head.append(style);
  }
}
