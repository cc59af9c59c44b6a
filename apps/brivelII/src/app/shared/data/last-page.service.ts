import { inject, Injectable } from '@angular/core';
import { NavigationEnd, Router } from '@angular/router';
import { KeyValueStorage } from '@app/platform/data/key-value-storage';
import { PlatformService } from '@app/platform/data/platform.service';
import { withoutCredentials } from '@app/platform/data/urls';
import { NavController } from '@ionic/angular/nav-controller';
import { BehaviorSubject, distinctUntilChanged, filter, identity, map, startWith } from 'rxjs';

const notAgain = ['welcome', 'club/register', 'checkin', 'resume', '/team/', 'registrationForm'];

/** Reopens the app at the page that was open last. Browsers don't need this. */
@Injectable({ providedIn: 'root' })
export class LastPageService {
  readonly DASH_URL = '/app/dashboard';
  private readonly storage = inject(KeyValueStorage);
  private readonly navigation = inject(NavController);
  private readonly router = inject(Router);
  private readonly loadedLast = new BehaviorSubject(false);

  /** Whether the app has decided which page to open first. */
  readonly didLoadLast = this.loadedLast.pipe(distinctUntilChanged());

  constructor() {
    if (!inject(PlatformService).isNative) return;
    this.router.events
      .pipe(
        filter((event) => event instanceof NavigationEnd),
        map(({ urlAfterRedirects }) => urlAfterRedirects),
        // The first page may already be open when this service is created.
        this.router.navigated ? startWith(this.router.url) : identity,
      )
      .subscribe((address) => void this.follow(address));
  }

  async storePage(address: string): Promise<void> {
    await this.storage.set('lastPage', address);
  }

  async goToLast(): Promise<void> {
    const page = await this.storage.get('lastPage');
    const again = page && opensAgain(page) && !page.includes('mandateSuccess');
    await this.navigation.navigateRoot(again ? page : this.DASH_URL);
  }

  private async follow(address: string): Promise<void> {
    if (!this.loadedLast.value && address === this.DASH_URL) {
      const page = await this.storage.get('lastPage');
      this.loadedLast.next(true);
      // In the meantime, a link that started the app may have opened another page.
      const isStillHome = this.router.url === this.DASH_URL && !this.router.currentNavigation();
      if (!isStillHome) return;
      if (page && page !== this.DASH_URL && opensAgain(page)) {
        await this.navigation.navigateForward(page);
      }
      return;
    }
    this.loadedLast.next(true);
    const passing = ['/resume', '/registrationForm'].includes(address) || /[#?]/.test(address);
    // Never store an address that contains login data.
    if (!passing && withoutCredentials(address) === address) {
      await this.storePage(address);
    }
  }
}

function opensAgain(page: string): boolean {
  return (
    !notAgain.some((part) => page.includes(part)) && (!page.includes('kestro') || page.includes('manage'))
  );
}
