import { inject, Injector, Service } from '@angular/core';

/**
 * Recognises an automated browser that makes a picture of the page. In it, nothing is synced, and no questions appear.
 */
@Service()
export class EventPublishService {
  private readonly injector = inject(Injector);

  showPuppet(): boolean {
    return navigator.webdriver || /pr=true|pr%3Ftrue|ss=true/.test(location.search);
  }

  isOnPuppet(): boolean {
    const isBrowserAutomated = navigator.webdriver;
    const { search } = location;
    const isLocalServer = search.includes('localhost:8100');
    const isPictureOrdered = search.includes('pr=true') && !isLocalServer;
    const isScreenshotOrdered = /pr%3Ftrue|ss=true/.test(search);
    return isBrowserAutomated || isPictureOrdered || isScreenshotOrdered;
  }

  /**
   * Signs the automated browser in as a member, to show an event. If somebody is already signed in, nothing changes.
   */
  async initPuppet(
    uaId: number,
    userHash: string,
    clubCode: string,
    eventFixtureId: number,
    orderId: string,
  ): Promise<true> {
    const { GuestSignInService } = await import('./guest-sign-in.service');
    const guestSignIn = this.injector.get(GuestSignInService);
    await guestSignIn.initLoginPuppet({ uaId, userHash, clubCode, eventFixtureId, e: orderId });
    return true;
  }

  /** Loads a stylesheet. It replaces the one with the same id. */
  loadStyle(href: string, id: string): void {
    const existingElement = document.getElementById(id);
    const isLink = existingElement instanceof HTMLLinkElement;
    const link = isLink ? existingElement : document.createElement('link');
    Object.assign(link, { id, rel: 'stylesheet', href });
    if (!existingElement) {
      document.head.append(link);
    }
  }

  addStyle(css: string): void {
    const style = document.createElement('style');
    style.textContent = css;
    document.head.append(style);
  }
}
