/*
 * Remembers the address of each finished navigation in a native app, and opens it again when the
 * app starts at the dashboard. The first navigation decides: the dashboard leads to the stored
 * page, and another address is kept as it is. Later navigations only update the storage.
 */
import { inject, Service } from '@angular/core';
import { NavigationEnd, Router } from '@angular/router';
import { KeyValueStorage } from '@app/platform/data/key-value-storage';
import { PlatformService } from '@app/platform/data/platform.service';
import { withoutCredentials } from '@app/platform/data/urls';
import { NavController } from '@ionic/angular/nav-controller';
import { BehaviorSubject, distinctUntilChanged, filter, identity, map, startWith } from 'rxjs';

const notReopenedPages = ['welcome', 'club/register', 'checkin', 'resume', '/team/', 'registrationForm'];

/** Reopens the app at the page that was open last. Browsers don't need this. */
@Service()
export class LastPageService {
  readonly DASH_URL = '/app/dashboard';
  private readonly storage = inject(KeyValueStorage);
  private readonly navigation = inject(NavController);
  private readonly router = inject(Router);
  /**
   * Becomes true after the first navigation has been handled. In a browser it stays false, because
   * the constructor returns before it listens to the router.
   */
  private readonly hasChosenFirstPage = new BehaviorSubject(false);

  /** Whether the app has decided which page to open first. */
  readonly didLoadLast = this.hasChosenFirstPage.pipe(distinctUntilChanged());

  constructor() {
    if (!inject(PlatformService).isNative) return;
    this.router.events
      .pipe(
        filter((event) => event instanceof NavigationEnd),
        map(({ urlAfterRedirects }) => urlAfterRedirects),
        // The first page may already be open when this service is created.
        this.router.navigated ? startWith(this.router.url) : identity,
      )
      .subscribe((address) => void this.handleNavigation(address));
  }

  async storePage(address: string): Promise<void> {
    await this.storage.set('lastPage', address);
  }

  /**
   * Opens the stored page as the new root, or the dashboard if there is none or it can't be
   * reopened.
   */
  async goToLast(): Promise<void> {
    const lastPage = await this.storage.get('lastPage');
    const canOpen = lastPage && canReopen(lastPage) && !lastPage.includes('mandateSuccess');
    await this.navigation.navigateRoot(canOpen ? lastPage : this.DASH_URL);
  }

  private async handleNavigation(address: string): Promise<void> {
    const isStartAtHome = !this.hasChosenFirstPage.value && address === this.DASH_URL;
    if (isStartAtHome) {
      await this.reopenLastPage();
      return;
    }
    this.hasChosenFirstPage.next(true);
    // A page with a query or fragment isn't stored, so the previous address remains the last page.
    const isTemporary = ['/resume', '/registrationForm'].includes(address) || /[#?]/.test(address);
    const containsLoginData = withoutCredentials(address) !== address;
    if (!isTemporary && !containsLoginData) {
      await this.storePage(address);
    }
  }

  private async reopenLastPage(): Promise<void> {
    const lastPage = await this.storage.get('lastPage');
    // Set this before navigating, so that the navigation below, or a later return to the
    // dashboard, isn't taken for the start of the app.
    this.hasChosenFirstPage.next(true);
    // In the meantime, a link that started the app may have opened another page.
    const isStillHome = this.router.url === this.DASH_URL && !this.router.currentNavigation();
    if (isStillHome && lastPage && lastPage !== this.DASH_URL && canReopen(lastPage)) {
      await this.navigation.navigateForward(lastPage);
    }
  }
}

function canReopen(page: string): boolean {
  const isExcluded = notReopenedPages.some((part) => page.includes(part));
  // An address with "kestro" is reopened only if it also contains "manage".
  const isCheckIn = page.includes('kestro') && !page.includes('manage');
  return !isExcluded && !isCheckIn;
}
