import { inject, Injectable } from '@angular/core';
import { NavigationEnd, Router } from '@angular/router';
import { KeyValueStorage } from '@app/platform/data/key-value-storage';
import { PlatformService } from '@app/platform/data/platform.service';
import { withoutCredentials } from '@app/platform/data/urls';
import { NavController } from '@ionic/angular/nav-controller';
import { BehaviorSubject, distinctUntilChanged, filter, identity, map, startWith } from 'rxjs';

const notAgain = ['welcome', 'club/register', 'checkin', 'resume', '/team/', 'registrationForm'];

/** On a device the app opens again where the person left it. */
@Injectable({ providedIn: 'root' })
export class LastPageService {
  readonly DASH_URL = '/app/dashboard';
  private readonly storage = inject(KeyValueStorage);
  private readonly navigation = inject(NavController);
  private readonly router = inject(Router);
  private readonly loadedLast = new BehaviorSubject(false);

  /** Whether it is decided where the app opens. */
  readonly didLoadLast = this.loadedLast.pipe(distinctUntilChanged());

  constructor() {
    if (!inject(PlatformService).isNative) return;
    this.router.events
      .pipe(
        filter((event) => event instanceof NavigationEnd),
        map(({ urlAfterRedirects }) => urlAfterRedirects),
        // The first page may be there before this service is.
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
      // A link that started the app may have led elsewhere meanwhile.
      const isStillHome = this.router.url === this.DASH_URL && !this.router.currentNavigation();
      if (!isStillHome) return;
      if (page && page !== this.DASH_URL && opensAgain(page)) {
        await this.navigation.navigateForward(page);
      }
      return;
    }
    this.loadedLast.next(true);
    const passing = ['/resume', '/registrationForm'].includes(address) || /[#?]/.test(address);
    // An address that signs its reader in is never kept.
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
