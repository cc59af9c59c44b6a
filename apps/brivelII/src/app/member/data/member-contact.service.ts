import { inject, Service } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { OpenChatService } from '@app/home/data/open-chat.service';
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
import type { AlertButton } from '@ionic/angular';
import { emailRecipientsFor } from './member-page';

/** The server's id for a member without a team or role. */
const NO_ID = -1;

const canReadEmails = ({ email, address }: Contact): boolean => !!email && !address.contactAccount;

/**
 * Why a member can't get the club's emails. If the reader sees neither an email address nor a phone number, they may
 * just not be allowed to see them, so this isn't an obstacle.
 */
function emailObstacleFor({ email, mobiles, address }: Contact): 'neverOpened' | 'noAddress' | undefined {
  if (address.contactAccount) return 'neverOpened';

  const canSeePhoneNumber = mobiles.length > 0;
  return !email && canSeePhoneNumber ? 'noAddress' : undefined;
}

/** Contacts a member by chat, email or phone. */
@Service()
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

  openChat({ userAccountId }: Contact, isInModal: boolean): Promise<void> {
    return this.chatOpener.findAndOpenStandardChat(userAccountId, isInModal);
  }

  /** Asks how to write to a member. Returns true if an email was sent to them through the club. */
  async offerEmailOptions(contact: Contact): Promise<boolean> {
    const buttons: AlertButton[] = [];
    // People who have never opened the club can only be invited, so an email through the club isn't possible.
    if (!contact.address.contactAccount) {
      buttons.push({ text: 'contactDetail.mail.tracked', role: 'tracked', cssClass: 'first-choice' });
    }
    buttons.push(this.ownEmailButton(contact.email), { text: 'Cancel', role: 'cancel' });

    const alert = await this.alerts.create({
      header: 'contactDetail.mail.header',
      message: 'contactDetail.mail.how',
      buttons,
    });
    await alert.present();
    const { role } = await alert.onDidDismiss();
    if (role !== 'tracked') return false;
    return this.doEmailTracked(contact);
  }

  /** Opens the device's email app. In a browser, the button copies the email address instead. */
  private ownEmailButton(email: string): AlertButton {
    if (this.isNative) {
      const emptyEmail = { to: email, subject: '', body: '', isHtml: true };
      return { text: 'contactDetail.mail.device', handler: () => void this.composer.send(emptyEmail) };
    }
    return { text: 'contactDetail.mail.copy', handler: () => void this.copyToClipboard(email, 'Email') };
  }

  /**
   * Writes an email through the club to the member, or to a child's guardian. Returns true if it was sent to the member
   * themselves.
   */
  async doEmailTracked(contact: Contact): Promise<boolean> {
    const recipient = this.chooseEmailRecipient(contact);
    const obstacle = emailObstacleFor(recipient);
    if (obstacle) {
      const message = this.language.text(`contactDetail.mail.${obstacle}`, { name: recipient.firstName });
      await this.alerts.showMessage('contactDetail.mail.header', message);
      return false;
    }

    const isForGuardian = recipient.userAccountId !== contact.userAccountId;
    if (isForGuardian) {
      const explanation = isWaiting(contact) ? 'waitingRoom.toGuardianMsg' : 'contactDetail.mail.routed';
      await this.alerts.showMessage('contactDetail.mail.guardian', explanation);
    }
    const isAboutChild = ageGroupOf(contact) === 'under18';
    const { composeEmail } = await import('@app/chats/chats.screens');
    const composed = await this.modals.open(composeEmail, {
      to: [recipient],
      from: this.account.getCurrentUser(),
      currentClub: this.addressBook.currentClub,
      subject: isAboutChild ? `RE: ${fullName(contact)}` : '',
    });
    if (!composed?.sent || isForGuardian) return false;

    void this.toasts.presentToast('contactDetail.mail.sent');
    return true;
  }

  /**
   * The member, or a child's guardian. If possible, this is a guardian who can read emails, because another one may have
   * no address or may never have opened the club. The child never gets the email instead.
   */
  private chooseEmailRecipient(contact: Contact): Contact {
    const recipients = emailRecipientsFor(contact, (id) => this.addressBook.getContactSync(id));
    const [firstChoice = contact] = recipients;
    if (firstChoice === contact) return contact;

    const guardians = recipients.filter((recipient) => recipient !== contact);
    return guardians.find(canReadEmails) ?? firstChoice;
  }

  async call(contact: Contact, number = contact.mobiles[0]?.number ?? ''): Promise<void> {
    const digits = number.replace(/[^\d+]/g, '');
    if (!digits) return;

    const phoneLink = `tel:${digits}`;
    if (this.isNative) {
      await this.browser.sysOpenUrl(phoneLink);
    } else if (this.canCall) {
      location.href = phoneLink;
    } else {
      await this.copyToClipboard(number, 'Mobile');
    }
  }

  async copyToClipboard(text: string, kind: 'Email' | 'Mobile'): Promise<void> {
    await this.clipboard.write({ string: text });
    await this.toasts.presentToast(this.language.text(`contactDetail.copied${kind}`, { text }));
  }

  /** Invites a member to the club again, but only once an hour. */
  async resendInvite({ userAccountId, address, addressLabels }: Contact): Promise<void> {
    const canInviteAgain = Date.now() - address.invitationDateTimestamp > HOUR_MS;
    if (!canInviteAgain) {
      void this.alerts.showMessage(
        'contactDetail.resendInviteMsg.pleaseWait',
        'contactDetail.resendInviteMsg.waitAnHourLong',
      );
      return;
    }

    const [firstTeam] = addressLabels;
    const teamId = firstTeam?.contactLabelId ?? NO_ID;
    const roleId = firstTeam?.clubRole.clubRoleId ?? NO_ID;
    await this.addressBook.resendInvite(userAccountId, teamId, roleId);
  }
}
