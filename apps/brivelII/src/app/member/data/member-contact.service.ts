import { inject, Injectable } from '@angular/core';
import { composeEmail } from '@app/chats/chats.screens';
import { OpenChatService } from '@app/chats/data/open-chat.service';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ClipboardService } from '@app/platform/data/clipboard.service';
import { LanguageService } from '@app/platform/data/language.service';
import { PlatformService } from '@app/platform/data/platform.service';
import { SafariViewControllerService } from '@app/platform/data/safari-view-controller.service';
import { ToastService } from '@app/platform/data/toast.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { EmailComposerService } from '@app/shared/data/email-composer.service';
import { ModalService } from '@app/shared/modal.service';
import { ageGroupOf, fullName, isWaiting } from '@common/members';
import { HOUR_MS } from '@common/time';
import type { Contact } from '@common/wire/contacts';
import { mailRecipients } from './member-page';

const isReadByMail = ({ email, address }: Contact): boolean => !!email && !address.contactAccount;

/**
 * Why a member can't get the club's emails. If the reader sees neither an email address nor a phone number, they may
 * just not be allowed to see them, so this isn't an obstacle.
 */
function mailObstacleOf({ email, mobiles, address }: Contact): 'neverOpened' | 'noAddress' | undefined {
  if (address.contactAccount) return 'neverOpened';
  return !email && mobiles.length ? 'noAddress' : undefined;
}

/** The ways to contact a member. */
@Injectable({ providedIn: 'root' })
export class MemberContactService {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly chatOpener = inject(OpenChatService);
  private readonly clipboard = inject(ClipboardService);
  private readonly composer = inject(EmailComposerService);
  private readonly isNative = inject(PlatformService).isNative;
  private readonly language = inject(LanguageService);
  private readonly modals = inject(ModalService);
  private readonly browser = inject(SafariViewControllerService);
  private readonly toasts = inject(ToastService);

  /** Phones can call a number, both in the app and in the browser. On computers, the number is copied. */
  get canCall(): boolean {
    return this.isNative || matchMedia('(pointer: coarse)').matches;
  }

  chat({ userAccountId }: Contact, outside: boolean): Promise<void> {
    return this.chatOpener.findAndOpenStandardChat(userAccountId, outside);
  }

  /** Asks how to write to a member. Returns true if an email was sent through the club. */
  async email(contact: Contact): Promise<boolean> {
    const { email, address } = contact;
    // People who have never opened the club can only be invited, so an email through the club isn't possible.
    const tracked = { text: 'contactDetail.mail.tracked', role: 'tracked', cssClass: 'first-choice' };
    const alert = await this.alerts.create({
      header: 'contactDetail.mail.header',
      message: 'contactDetail.mail.how',
      buttons: [
        ...(address.contactAccount ? [] : [tracked]),
        this.isNative
          ? {
              text: 'contactDetail.mail.device',
              handler: () => void this.composer.send({ to: email, subject: '', body: '', isHtml: true }),
            }
          : { text: 'contactDetail.mail.copy', handler: () => void this.copy(email, 'Email') },
        { text: 'Cancel', role: 'cancel' },
      ],
    });
    await alert.present();
    return (await alert.onDidDismiss()).role === 'tracked' && this.doEmailTracked(contact);
  }

  /** Writes an email through the club to the member, or to a child's guardian. Returns true if it was sent. */
  async doEmailTracked(contact: Contact): Promise<boolean> {
    const recipients = mailRecipients(contact, (id) => this.addressBook.getContactSync(id));
    const [usual = contact, ...others] = recipients;
    // Chooses a parent who can read emails, because another one may have no address or may never have opened the club.
    // The child never gets the email instead.
    const isForParents = usual !== contact;
    const parents = isForParents ? [usual, ...others.filter((one) => one !== contact)] : [];
    const first = parents.find(isReadByMail) ?? usual;
    const obstacle = mailObstacleOf(first);
    if (obstacle) {
      const message = this.language.text(`contactDetail.mail.${obstacle}`, { name: first.firstName });
      await this.alerts.showMessage('contactDetail.mail.header', message);
      return false;
    }

    const routed = first.userAccountId !== contact.userAccountId;
    if (routed) {
      await this.alerts.showMessage(
        'contactDetail.mail.guardian',
        isWaiting(contact) ? 'waitingRoom.toGuardianMsg' : 'contactDetail.mail.routed',
      );
    }
    const composed = await this.modals.open(composeEmail, {
      to: [first],
      from: this.account.getCurrentUser(),
      currentClub: this.addressBook.currentClub,
      subject: ageGroupOf(contact) === 'under18' ? `RE: ${fullName(contact)}` : '',
    });
    if (!composed?.sent || routed) return false;

    void this.toasts.presentToast('contactDetail.mail.sent');
    return true;
  }

  async call(contact: Contact, number = contact.mobiles[0]?.number ?? ''): Promise<void> {
    const digits = number.replace(/[^\d+]/g, '');
    if (!digits) return;
    if (this.isNative) {
      this.browser.sysOpenUrl(`tel:${digits}`);
    } else if (this.canCall) {
      location.href = `tel:${digits}`;
    } else {
      await this.copy(number, 'Mobile');
    }
  }

  async copy(text: string, name: 'Email' | 'Mobile'): Promise<void> {
    await this.clipboard.write({ string: text });
    await this.toasts.presentToast(this.language.text(`contactDetail.copied${name}`, { text }));
  }

  async resendInvite({ userAccountId, address, addressLabels }: Contact): Promise<void> {
    const [place] = addressLabels;
    if (Date.now() - address.invitationDateTimestamp > HOUR_MS) {
      const { contactLabelId = -1, clubRole } = place ?? {};
      return this.addressBook.resendInvite(userAccountId, contactLabelId, clubRole?.clubRoleId ?? -1);
    }
    void this.alerts.showMessage(
      'contactDetail.resendInviteMsg.pleaseWait',
      'contactDetail.resendInviteMsg.waitAnHourLong',
    );
  }
}
