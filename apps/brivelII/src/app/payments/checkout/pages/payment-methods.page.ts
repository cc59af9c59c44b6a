/*
 * Works out whose payment methods the page shows, and whether to say that the club can't take
 * payments in the app. The optional member id goes through an observable to a lookup, whose result
 * returns as a signal and is combined with the signed-in user. The club's account ids decide the
 * notice separately. Everything is derived from signals, so a change of the id, the user or the
 * club updates the page without further calls.
 */
import { Component, computed, inject, input } from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ClubService, noClub } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { noUser } from '@app/session/data/user-record';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import type { Contact } from '@common/wire/contacts';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { switchMap } from 'rxjs';
import { MandatesComponent } from '../components/mandates.component';
import { SavedCardsComponent } from '../components/saved-cards.component';

/** Shows the user's cards and direct debits. Administrators can also open this page for another member. */
@Component({
  selector: 'app-details',
  imports: [
    ionic,
    ModalHeadComponent,
    MandatesComponent,
    SavedCardsComponent,
    TranslatePipe,
    UserImageComponent,
  ],
  templateUrl: './payment-methods.page.html',
  styles: `
    .who {
      display: flex;
      align-items: center;
      gap: var(--space-3);
      font: var(--text-name);
    }
  `,
})
export class PaymentMethodsComponent extends ModalScreen<void> {
  private readonly addressBook = inject(AddressBookService);
  private readonly navigation = inject(NavController);
  protected readonly rights = inject(RightsService).rights;

  readonly inModal = input(false);
  /** The other member, if an administrator has opened the page. */
  readonly targetUserAccountId = input<number>();

  /**
   * The initial value lets `currentUser` read an id before the account service has emitted
   * anything.
   */
  private readonly signedInUser = toSignal(inject(UserAccountService).currentUser, { initialValue: noUser });
  /**
   * The lookup is asynchronous even for a stored member, so this is undefined at first. If the id
   * changes during a lookup, `switchMap` drops the older result, and a slow answer can't replace
   * the newer member.
   */
  private readonly targetMember = toSignal(
    toObservable(this.targetUserAccountId).pipe(switchMap((memberId) => this.findMember(memberId))),
  );
  protected readonly currentClub = toSignal(inject(ClubService).currentClub, { initialValue: noClub });
  protected readonly currentUser = computed(() => {
    // Checking the id first means that a member found earlier no longer counts as soon as the id
    // is cleared.
    const targetMember = this.targetUserAccountId() ? this.targetMember() : undefined;
    const user = targetMember ?? this.signedInUser();
    // Ids of 0 or below don't stand for a user, so the template gets undefined for them.
    return user.userAccountId > 0 ? user : undefined;
  });
  protected readonly showNoAppPayments = computed(() => {
    // 0 means that the club has no such account, and -1 that the accounts aren't loaded yet.
    const { club, stripeConnectedAccountId = 0, goCardlessAccountId = 0 } = this.currentClub();
    // Both ids must be exactly 0. With 0 and 12 the club has an account, and with -1 and 0 the
    // answer is still open, so neither shows the notice. A missing id counts as 0.
    const hasNoAccount = stripeConnectedAccountId === 0 && goCardlessAccountId === 0;
    return !!club && hasNoAccount;
  });

  protected async openAccounts(): Promise<void> {
    await this.navigation.navigateForward('/app/manage/accounts/manage');
  }

  protected async returnToPayments(): Promise<void> {
    await this.navigation.navigateBack('/app/payments');
  }

  private async findMember(memberId: number | undefined): Promise<Contact | undefined> {
    if (!memberId) return undefined;

    const storedMember = this.addressBook.getContactSync(memberId);
    if (storedMember) return storedMember;

    // The result is a list, of which only the first entry is used. An empty list gives undefined.
    const [loadedMember] = await this.addressBook.getMissingContact(memberId);
    return loadedMember;
  }
}
