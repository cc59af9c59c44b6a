import { inject, Injectable, Injector } from '@angular/core';

/** Whether an automated browser shows this page to take a picture of it. Then nothing is synced or asked. */
@Injectable({ providedIn: 'root' })
export class EventPublishService {
  private readonly injector = inject(Injector);

  showPuppet(): boolean {
    return navigator.webdriver || /pr=true|pr%3Ftrue|ss=true/.test(location.search);
  }

  isOnPuppet(): boolean {
    const { search } = location;
    const asked = search.includes('pr=true') && !search.includes('localhost:8100');
    return navigator.webdriver || asked || /pr%3Ftrue|ss=true/.test(search);
  }

  /** Lets the page show an event in the name of a member, unless somebody is signed in here themselves. */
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

  /** Sets the page's style sheet of that id. */
  loadStyle(href: string, id: string): void {
    const known = document.getElementById(id);
    const link = known instanceof HTMLLinkElement ? known : document.createElement('link');
    Object.assign(link, { id, rel: 'stylesheet', href });
    if (!known) {
      document.head.append(link);
    }
  }

  addStyle(css: string): void {
    const style = document.createElement('style');
    style.textContent = css;
    document.head.append(style);
  }
}
