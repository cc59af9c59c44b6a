import { inject, Service } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ToastService } from '@app/platform/data/toast.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ChangeClubService } from '@app/shared/data/change-club.service';
import { firstDefinedValue } from '@common/loadable';
import type { ClubRecord } from '@common/wire/session';
import { NavController } from '@ionic/angular/nav-controller';

export type ClubTarget = 'chats' | 'alerts' | 'home' | { eventFixtureId: number } | { path: string };

const SWITCH_TIMEOUT_MS = 20_000;

/** Switches to another club. It waits until the pages of the previous club are gone before it opens the new one. */
@Service()
export class ClubSwitchService {
  private readonly account = inject(UserAccountService);
  private readonly addressBook = inject(AddressBookService);
  private readonly handOver = inject(ChangeClubService);
  private readonly loader = inject(LoaderService);
  private readonly navigation = inject(NavController);
  private readonly isLarge = inject(ResolutionService).isLarge;
  private readonly toasts = inject(ToastService);

  async switchTo(club: ClubRecord, target: ClubTarget): Promise<void> {
    // A page with unsaved changes can prevent the switch.
    const hasLeftPage = await this.navigation.navigateRoot('/resume', { replaceUrl: true, animated: false });
    if (hasLeftPage === false) return;

    const isEvent = typeof target === 'object' && 'eventFixtureId' in target;
    this.handOver.clubSwitchName = club.club;
    this.handOver.switchClubEventID = isEvent ? target.eventFixtureId : 0;
    try {
      await this.enterClub(club);
    } catch (error) {
      console.warn(error);
      await this.toasts.presentToast('changeClub.failed');
      await this.navigation.navigateRoot('/app/dashboard', { replaceUrl: true });
      return;
    }
    await this.navigation.navigateRoot(this.pathOfTarget(target), { replaceUrl: true });
    await this.saveLastClub(club);
  }

  /** Makes this the current club when the pages of the previous one are gone. Throws an error if it can't be opened. */
  private async enterClub(club: ClubRecord): Promise<void> {
    const setClub = async () => {
      await waitUntilRemoved('page-tabs');
      return this.account.setCurrentClubByCode(club.club);
    };
    const isOpened = await this.loader.withLoader(setClub, SWITCH_TIMEOUT_MS, {
      offline: true,
      spinner: 'bubbles',
    });
    if (!isOpened) throw new Error(`${club.title} could not be opened`);
  }

  private pathOfTarget(target: ClubTarget): string {
    if (typeof target === 'object' && 'path' in target) return target.path;
    if (target === 'chats') return '/app/chats';
    // On a wide screen, the notifications open from the bar at the top, so they need no page.
    if (target === 'alerts' && !this.isLarge.value) return '/app/notifications';
    return '/app/dashboard';
  }

  /** Saves the club on the server, so that it opens at the next sign-in on any device. */
  private async saveLastClub({ addressBookId, dravoVoucherId }: ClubRecord): Promise<void> {
    const { address, userAccountId } = await firstDefinedValue(this.account.member);
    // The person may have switched to another club in the meantime.
    if (address?.addressBookId !== addressBookId || !dravoVoucherId) return;
    await this.addressBook.updateProfileFields({
      addressId: address.addressId,
      addressBookId: address.addressBookId,
      targetUserAccountId: userAccountId,
      updateFields: { lastDravoVoucherId: dravoVoucherId },
    });
  }
}

/** Resolves when there is no element with this name in the page any more. */
function waitUntilRemoved(elementName: string): Promise<void> {
  return new Promise((resolve) => {
    const resolveIfRemoved = () => {
      if (document.querySelector(elementName)) return;
      observer.disconnect();
      resolve();
    };
    const observer = new MutationObserver(resolveIfRemoved);
    observer.observe(document.body, { childList: true, subtree: true });
    resolveIfRemoved();
  });
}
