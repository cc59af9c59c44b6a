import { inject, Service } from '@angular/core';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ModalService } from '@app/shared/modal.service';
import { NavController } from '@ionic/angular/nav-controller';
import { Platform } from '@ionic/angular/platform';
import { rewards } from '../fundraising.screens';

/** Opens the user's rewards: in a modal on a phone, and on a page of its own on a computer. */
@Service()
export class OpenRewardsService {
  private readonly account = inject(UserAccountService);
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly platform = inject(Platform);

  /** `fromActivate` means that the user comes from a link to activate the rewards. */
  async openRewards(fromActivate = false): Promise<void> {
    const isDesktop = !this.platform.is('mobile') && !this.platform.is('hybrid');
    if (isDesktop) {
      await this.navigation.navigateForward('/app/rewards');
      return;
    }
    const presentingElement = this.account.tabsRouterOutlet?.nativeEl;
    await this.modals.open(rewards, { fromActivate }, { mode: 'ios', presentingElement, canDismiss: true });
  }
}
