/*
 * Shows the demos in a modal, with the open tab and guide kept in the demo service rather than
 * here. Choosing a tab updates the service, and its subject then feeds the signals for the title
 * and the welcome page. As that state can outlive the modal, it is reset on closing.
 */
import { Component, computed, inject, input, type OnDestroy, type OnInit, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';
import { OnboardingIndexContentComponent } from '../components/onboarding-index-content.component';
import { OnboardingDemoService } from '../data/onboarding-demo.service';

const tabIcons: Record<string, string> = {
  Communication: 'chatbubbles-outline',
  Payments: 'card-outline',
  Availability: 'checkmark-circle-outline',
  Websites: 'globe-outline',
  Fundraising: 'gift-outline',
  Preview: 'eye-outline',
};

const SMALL_WINDOW_PX = 768;

/** The demos, with a welcome page and a tab for each main feature. */
@Component({
  selector: 'app-onboarding-demos',
  imports: [ionic, ModalHeadComponent, OnboardingIndexContentComponent, TranslatePipe],
  templateUrl: './onboarding-demos.page.html',
  styleUrl: './onboarding-demos.page.css',
})
export class OnboardingDemosComponent extends ModalScreen<void> implements OnInit, OnDestroy {
  private readonly account = inject(UserAccountService);
  private readonly onboardingDemoService = inject(OnboardingDemoService);

  /** Starts with the guide that is named in the URL, for example `?page=products`. Its authors check it like this. */
  readonly isPreview = input(false);
  readonly isMobileOverride = input(false);

  /**
   * `requireSync` needs a source that emits at once on subscribing and throws an error otherwise.
   * In return, the signal is never undefined for lack of a first value.
   */
  protected readonly currentUser = toSignal(this.account.currentUser, { requireSync: true });
  protected readonly currentClub = toSignal(this.account.clubService.currentClub, { requireSync: true });
  protected readonly activeTab = toSignal(this.onboardingDemoService.activeTabSubject, { requireSync: true });
  /**
   * This is the service's own array, not a copy, so a preview tab added there appears in this list
   * too.
   */
  protected readonly tabs = this.onboardingDemoService.tabs;
  /**
   * `innerWidth` isn't a signal, so resizing the window alone doesn't update this value.
   */
  protected readonly isMobile = computed(() => this.isMobileOverride() || innerWidth < SMALL_WINDOW_PX);
  protected readonly isWelcome = computed(() => this.activeTab().mainTab === 'Welcome');
  protected readonly isMenuOpen = signal(false);
  /**
   * A translation key. For the tab `Payments` with the guide `Creating products`, it is
   * `demos.guides.products`. With an empty `subTab` no guide matches, which gives
   * `demos.Payments.name`.
   */
  protected readonly title = computed(() => {
    const { mainTab, subTab, subHeaders } = this.activeTab();
    const guide = subHeaders.find(({ title }) => title === subTab);
    return guide ? `demos.guides.${guide.url}` : `demos.${mainTab}.name`;
  });

  /**
   * Inputs aren't set yet in the constructor, so `isPreview` is read here. The tab is added before
   * it is selected, so that the active tab is also in the list.
   */
  ngOnInit(): void {
    if (!this.isPreview()) return;
    this.onboardingDemoService.addPreview();
    this.toActiveTab('Preview', '');
  }

  /**
   * Without this, the demos could open next time at the tab that was left last.
   */
  ngOnDestroy(): void {
    this.onboardingDemoService.clear();
  }

  protected tabIcon(tabName: string): string {
    return tabIcons[tabName] ?? '';
  }

  /**
   * Closes the menu as well, so that it doesn't stay open over the chosen page.
   */
  protected toActiveTab(mainTab: string, subTab: string): void {
    this.isMenuOpen.set(false);
    this.onboardingDemoService.setActiveTab(mainTab, subTab);
  }
}
