import { inject, Injectable } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { stopAskingAboutChanges } from '@app/platform/data/unsaved-changes';
import { LogOutService } from '@app/session/data/log-out.service';
import { isWorthReporting } from '@app/session/data/request-error';
import { toastOnError } from '@app/session/data/toast-on-error';
import { RequestError } from '@app/session/data/websocket.service';
import { EmailService } from '@app/shared/data/email.service';
import { FeedbackService } from '@app/shared/data/feedback.service';
import { UserActionService } from '@app/shared/data/user-action.service';
import { fullName, isDeletedMember } from '@common/members';
import { mergeChanges } from '@common/merge-changes';
import { MINUTE_MS } from '@common/time';
import type {
  BrivelSettings,
  Contact,
  ContactsFilter,
  InvitationReply,
  LinkPurpose,
  NewContact,
  ProfileFieldsUpdate,
  ProfileUpdate,
  SettingsBefore,
  UserActivity,
} from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import { AddressBook } from './address-book';
import { defaultContactsFilter } from './contacts-filter';
import { type Addressee, leaveOutEmails, linkEmails, linkEmailsIn, type MessageWords } from './email-links';
import { withAddress } from './with-address';

/** For this many milliseconds, the last activity of a single member isn't requested again. */
const ACTIVITY_HOLDS = MINUTE_MS;

export type ProfileResult =
  | 'continue'
  /** The profile now belongs to another account, which is signed in after a second. */
  | 'switchUser'
  | 'unknownError'
  /** Another account has this email address. `existing` is "passwordRequired" or "passwordIncorrect". */
  | { existing: string; existingUserId?: number };

/** The members of the club, and the requests that change them. */
@Injectable({ providedIn: 'root' })
export class AddressBookService extends AddressBook {
  private readonly alerts = inject(AlertsService);
  private readonly logOut = inject(LogOutService);
  private readonly actions = inject(UserActionService);
  private readonly feedback = inject(FeedbackService);
  private readonly emails = inject(EmailService);
  private readonly activity =
    this.clubs.createClubState<Map<number, { at: number; answer: Promise<UserActivity[]> }>>();

  /** Adds somebody to the club. Returns false if this fails. The result is shown in a toast, or passed to `tell`. */
  async inviteUser(
    person: NewContact,
    contactLabelId: number,
    clubRoleId: number,
    tell: (message: string, header: string) => unknown = (message, header) =>
      this.toasts.presentToast(message, header),
  ): Promise<Contact | false> {
    const inactive = !!this.currentClub.registrationSettings?.newMembersInactive;
    const invited = { ...person, address: { inactive, ...person.address } };
    const request = this.wss.request('inviteUser', { ...invited, contactLabelId, clubRoleId });
    const toasts = { presentToast: async (message: string) => void tell(message, '') };
    const answer = await toastOnError(toasts, request, ({ message }) =>
      this.feedback.sendFeedback('ERROR invite contacts error', message),
    );
    if (!answer) return false;

    const name = { fullName: fullName(person) };
    const { contact, message } = answer;
    if (!contact || message?.includes('already part')) {
      const owner = this.ownerOf(person);
      const isOther = owner && fullName(owner) !== name.fullName;
      const waits = message?.includes('is waiting');
      const reason = waits ? 'isWaiting' : isOther ? 'addressTaken' : 'alreadyMember';
      void tell(
        this.language.text(`contacts.${reason}`, { name: fullName(owner ?? person) }),
        this.language.text('contactDetail.resendInviteMsg.reInvite', name),
      );
      return false;
    }
    if (contact.userAccountId === this.account.getCurrentUser().userAccountId) {
      void this.alerts.showMessage('contacts.inviteNotSent', 'contacts.cantInviteSelf');
      return false;
    }

    await this.take([contact]);
    const sent = contact.address.invitationDateTimestamp > 0;
    const done = sent ? 'contacts.inviteSent' : 'contacts.userAdded';
    void tell('', this.language.text(done, name));
    this.actions.recordOnce('invite1Contact');
    return contact;
  }

  async addGuardian(dependantUserId: number, guardianUserId: number): Promise<void> {
    const link = { guardianUserId, dependantUserId, guardian: true, relationshipType: 'Guardian' };
    if (!(await toastOnError(this.toasts, this.wss.request('addUserRelation', link)))) return;
    await this.getMissingContactList([dependantUserId, guardianUserId]);
  }

  /** Finds the member with this email address or phone number. */
  ownerOf({ email, mobileNumber }: Pick<NewContact, 'email' | 'mobileNumber'>): Contact | undefined {
    const mail = email?.trim().toLowerCase();
    return this.getViewAddressBook().find(
      (contact) =>
        !isDeletedMember(contact) &&
        ((mail && contact.email?.toLowerCase() === mail) ||
          (mobileNumber && contact.mobiles?.some(({ number }) => number === mobileNumber))),
    );
  }

  async resendInvite(targetUserAccountId: number, contactLabelId: number, clubRoleId: number): Promise<void> {
    const member = this.getContactSync(targetUserAccountId);
    const name = { fullName: member ? fullName(member) : '' };
    const text = (key: string) => this.language.text(`contactDetail.resendInviteMsg.${key}`, name);
    let answer: InvitationReply;
    try {
      answer = await this.wss.request('resendInvite', { targetUserAccountId, contactLabelId, clubRoleId });
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      if (!isWorthReporting(error)) return;
      if (error.serverMessage.includes('did not seem to be a phone')) {
        return this.toasts.presentToast(text('noPhone'), text('error'));
      }
      return this.toasts.presentToast(error.message);
    }
    if (!answer.contact || answer.message?.includes('isnt old')) {
      return this.toasts.presentToast(text('waitAnHour'), text('reInvite'));
    }

    await this.take([answer.contact]);
    return this.toasts.presentToast(this.language.text('contacts.inviteSent', name));
  }

  /**
   * Deletes a member. Returns false if the server refuses, and tells the person why. If somebody is in the club twice,
   * `sameAs` is the account that stays.
   */
  async markAsDeleted(targetUserAccountId: number, sameAs?: number): Promise<Contact | false> {
    const fields = { targetUserAccountId, ...(sameAs && { sameAs }) };
    const answer = await toastOnError(this.toasts, this.wss.request('deleteContact', fields));
    if (!answer) return false;

    const known = this.getContactSync(targetUserAccountId, true) ?? answer.deletedContact;
    const now = Date.now();
    // Lists of members check the date in `address`.
    const deleted = { ...known, deleted: now, address: { ...known.address, deleted: now } };
    await this.take([deleted]);
    this.familyMoved.next();
    return deleted;
  }

  /** Saves a profile. The address has to be complete, as the server last sent it. */
  async updateProfile(profile: ProfileUpdate): Promise<ProfileResult> {
    const { userAccountId } = this.account.getCurrentUser();
    try {
      const saved = await this.wss.request('updateProfile', withSoundClubData(profile));
      if (saved.userAccountId === userAccountId) {
        const own = this.account.getCurrentUser();
        this.account.updateContactIsMe(
          saved.lastEdited ? { ...own, lastEdited: saved.lastEdited } : own,
          false,
          true,
        );
        await this.getMissingContact(userAccountId, true);
        void this.toasts.presentToast('contacts.updateSaved');
      } else if (saved.targetUserAccountId) {
        await this.getMissingContact(saved.targetUserAccountId, true);
      } else {
        this.switchTo(saved.userAccountId, saved.userHash ?? '');
        return 'switchUser';
      }
      if (saved.toConfirm) {
        const isOwn = saved.userAccountId === userAccountId && !saved.targetUserAccountId;
        const text = isOwn ? 'contacts.toConfirmOwn' : 'contacts.toConfirm';
        void this.toasts.presentToastWithOptions(this.language.text(text, { email: profile.email }));
      }
      return 'continue';
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      return this.profileRefused(error);
    }
  }

  /**
   * Saves only the given fields of a member. Returns the changed contacts, or false. A `persisted` request waits on the
   * device until there is a connection.
   */
  async updateProfileFields(
    update: ProfileFieldsUpdate,
    { persisted = false } = {},
  ): Promise<Contact[] | false> {
    const options = persisted ? { persisted, club: this.currentClub.club } : {};
    const answer = await toastOnError(this.toasts, this.wss.request('updateProfile', update, options));
    if (!answer) return false;

    if (answer.toConfirm) {
      const isOwn = update.targetUserAccountId === this.account.getCurrentUser().userAccountId;
      const number = update.updateFields.mobiles?.[0]?.number ?? '';
      const text = this.language.text(isOwn ? 'contacts.toConfirmNumber' : 'contacts.toConfirm', { number });
      void this.toasts.presentToastWithOptions(text);
    }
    const contacts = answer.contacts ?? [];
    await this.take(contacts);
    return contacts;
  }

  /**
   * Saves whether the person wants their chats to be tidied up. Without `optimise`, it saves that this has just been
   * done, or with `reset` that it was never done.
   */
  saveOptimiseChats(optimise?: boolean, reset = false): Promise<boolean> {
    const change =
      optimise === undefined ? { lastOptimisedChats: reset ? 0 : Date.now() } : { optimiseChats: optimise };
    const { address, userAccountId: targetUserAccountId } = this.account.getCurrentUser();
    if (!address) return Promise.resolve(false);
    const { addressId, addressBookId } = address;
    return this.saveSettings(
      (settings) => ({ ...settings, ...change }),
      async (brivelSettings, before) => {
        const update = { addressId, addressBookId, targetUserAccountId, before };
        const fields = { ...update, updateFields: { brivelSettings } };
        const saved = await this.updateProfileFields(fields, { persisted: true });
        return saved && brivelSettings;
      },
    );
  }

  /** Hides a member's chats from the signed-in person. Returns false if this couldn't be saved. */
  blockUser(userAccountId: number): Promise<boolean> {
    return this.saveBlocked((blocked) => [...blocked.filter((id) => id !== userAccountId), userAccountId]);
  }

  unBlockUser(userAccountId: number): Promise<boolean> {
    return this.saveBlocked((blocked) => blocked.filter((id) => id !== userAccountId));
  }

  clearBlockedUsers(): Promise<boolean> {
    return this.saveBlocked(() => []);
  }

  /** Makes a member an administrator of the club, or removes this right. */
  async clubAdmin(targetUserAccountId: number, action: 'add' | 'remove'): Promise<'success' | false> {
    const answer = await toastOnError(
      this.toasts,
      this.wss.request('clubAdmin', { targetUserAccountId, action }),
    );
    if (!answer) return false;
    await this.take([answer.contact]);
    return 'success';
  }

  connectedDevices(targetUserAccountId: number) {
    return toastOnError(this.toasts, this.wss.request('connectedDevices', { targetUserAccountId }));
  }

  /** The member's events between two times, or false if they can't be loaded. */
  async getContactsAttendance(
    targetUserAccountId: number,
    from: number,
    to: number,
  ): Promise<EventFixture[] | false> {
    const request = this.wss.request('getContactsAttendance', { targetUserAccountId, from, to });
    const answer = await toastOnError(this.toasts, request);
    return answer && answer.eventFixtures;
  }

  /** Loads when members were last active. For a single member, the answer of the last minute is used. */
  async updateUserActivity(userAccountIds: number[]): Promise<UserActivity[]> {
    const [only, ...others] = userAccountIds;
    if (only === undefined) return [];

    const known = this.activity.value ?? new Map();
    const held = others.length ? undefined : known.get(only);
    if (held && Date.now() - held.at < ACTIVITY_HOLDS) return held.answer;

    const answer = this.askActivity(userAccountIds);
    if (!others.length) {
      this.activity.next(new Map([...known, [only, { at: Date.now(), answer }]]));
    }
    return answer;
  }

  /**
   * Creates a temporary credential for a link that signs a member in. Returns undefined if the person has no right to
   * it.
   */
  async credentialFor(userAccountId: number, purpose: LinkPurpose): Promise<string | undefined> {
    const request = this.wss.request('userActivity', { userAccountIds: [userAccountId], purpose });
    const answer = await toastOnError(this.toasts, request);
    return (answer && answer.userData[0]?.identifier) || undefined;
  }

  /**
   * Finds the members with these email addresses. Throws an error if the server doesn't answer, because the app doesn't
   * know all addresses.
   */
  async getContactSyncEmails(emails: string[]): Promise<{ email: string; contact?: Contact }[]> {
    const byEmail = new Map(
      this.getViewAddressBook().map((contact) => [contact.email.toLowerCase(), contact]),
    );
    const found = emails.flatMap((email) => {
      const contact = byEmail.get(email.toLowerCase());
      return contact ? [{ email, contact }] : [];
    });
    const userNames = emails.filter((email) => !byEmail.has(email.toLowerCase()));
    if (!userNames.length) return found;

    const { addressBookId } = this.currentClub;
    const answer = await this.wss.request('getContacts', { addressBookId, userNames });
    const contacts = answer.contacts.map(withAddress);
    const asked = userNames.map((email) => ({
      email,
      contact: contacts.find((contact) => contact.email.toLowerCase() === email.toLowerCase()),
    }));
    return [...found, ...asked];
  }

  /**
   * Prepares a text for publication: members' email addresses become links that write to them without showing the
   * address.
   */
  emailToWebLink(html: string): Promise<string> {
    return linkEmails(html, this.withAddresses, this.hidden);
  }

  /** Does the same in a page that is already displayed. `words` returns the text of a link. */
  async hideEmails(page: Element, words?: MessageWords): Promise<void> {
    await linkEmailsIn(page, this.withAddresses, this.hidden, words);
  }

  /** Removes members' email addresses from texts that can't contain links. */
  withoutEmails(texts: readonly string[]): Promise<string[]> {
    return leaveOutEmails(texts, this.withAddresses);
  }

  private readonly hidden = (userAccountId: number) => this.emails.getEmbedEncryptedId(userAccountId);

  private readonly withAddresses = async (emails: string[]): Promise<Map<string, Addressee>> => {
    const known = await this.getContactSyncEmails(emails);
    return new Map(known.flatMap(({ email, contact }) => (contact ? [[email, contact] as const] : [])));
  };

  private profileRefused(error: RequestError): ProfileResult {
    const { message, reason, data } = error;
    void this.toasts.presentToast(message);
    const { existing, existingUserId } = (data ?? {}) as { existing?: string; existingUserId?: number };
    if (existing) return { existing, existingUserId };

    if (reason === 'refused') {
      void this.explainRefusal(error);
    }
    return 'unknownError';
  }

  private async explainRefusal({ message: refusal, serverMessage }: RequestError): Promise<void> {
    const timedOut = serverMessage.includes('Requested Address is not owned');
    this.feedback.sendFeedback(
      timedOut ? `UPDATE PROFILE ERROR HANDLED : ${serverMessage}` : `UPDATE PROFILE : ${serverMessage}`,
      serverMessage,
    );
    const key = `contacts.profileRefused.${timedOut ? 'lost' : 'other'}`;
    await this.alerts.showMessage(key, this.language.text(`${key}Text`, { refusal }));
    // Only this refusal means that the person's session has ended.
    if (timedOut) {
      stopAskingAboutChanges();
      await this.logOut.logout();
    }
  }

  private async askActivity(userAccountIds: number[]): Promise<UserActivity[]> {
    // The person isn't waiting for this, so errors aren't shown.
    const quiet = { presentToast: async () => undefined };
    const answer = await toastOnError(quiet, this.wss.request('userActivity', { userAccountIds }));
    if (!answer) return [];

    const lastActive = new Map(answer.userData.map((row) => [row.userAccountId, row.lastActive]));
    this.stored.show((contact) => {
      const lastActiveTimestamp = lastActive.get(contact.userAccountId);
      return lastActiveTimestamp ? { ...contact, lastActiveTimestamp } : contact;
    });
    return answer.userData;
  }

  /**
   * The change becomes visible only when it is saved, because the app then loads the remaining chats from the server.
   */
  private saveBlocked(change: (blocked: number[]) => number[]): Promise<boolean> {
    const changed = (filter: ContactsFilter) => ({
      ...filter,
      blockedUserAccountIds: change(filter.blockedUserAccountIds ?? []),
    });
    return this.saveFilter(changed, { isAtOnce: false });
  }

  saveContactsFilter(contactsFilter: ContactsFilter): Promise<boolean> {
    return this.saveFilter(({ blockedUserAccountIds }) => ({ ...contactsFilter, blockedUserAccountIds }));
  }

  private saveFilter(
    change: (filter: ContactsFilter) => ContactsFilter,
    options?: { isAtOnce: boolean },
  ): Promise<boolean> {
    const changed = (before: BrivelSettings) => ({
      ...before,
      contactsFilter: change(before.contactsFilter ?? defaultContactsFilter),
    });
    return this.changeSettings(changed, options);
  }

  /**
   * Changes some of the person's settings. Without a connection, the request waits on the device. If it fails, the
   * person is told. `isQuiet` is for changes that the app makes by itself: there is no message, and a change that can't
   * be saved only applies on this device.
   */
  changeSettings(
    change: (before: BrivelSettings) => BrivelSettings,
    { isQuiet = false, isAtOnce = true } = {},
  ): Promise<boolean> {
    const toasts = isQuiet ? { presentToast: async () => undefined } : this.toasts;
    const send = async (brivelSettings: BrivelSettings, before: SettingsBefore) => {
      const fields = { brivelSettings, before };
      // The answer is needed even if the person has changed to another club.
      const options = { persisted: !isQuiet, club: this.currentClub.club };
      const request = this.wss.request('updateBrivelSettings', fields, options);
      const answer = await toastOnError(toasts, request);
      return answer ? answer.brivelSettings : isQuiet && brivelSettings;
    };
    return this.saveSettings(change, send, isAtOnce);
  }

  /**
   * Shows the new settings at once, and then those that the server returns, because another device may have changed
   * others.
   */
  private async saveSettings(
    change: (before: BrivelSettings) => BrivelSettings,
    send: (settings: BrivelSettings, before: SettingsBefore) => Promise<BrivelSettings | false>,
    isAtOnce = true,
  ): Promise<boolean> {
    const { brivelSettings: known } = this.account.getCurrentUser();
    // The list of blocked people has to exist before the first one is added. Otherwise, the server couldn't merge the
    // changes of two devices.
    const contactsFilter = { ...defaultContactsFilter, blockedUserAccountIds: [], ...known?.contactsFilter };
    const before = { ...known, contactsFilter };
    const settings = change(before);
    const sending = send(settings, { brivelSettings: before });
    if (isAtOnce) {
      this.showSettings(settings);
    }
    const saved = await sending;
    // Changes that were made in the meantime stay.
    const now = this.account.getCurrentUser().brivelSettings ?? {};
    this.showSettings(mergeChanges(isAtOnce ? settings : before, saved || before, now));
    return !!saved;
  }

  private showSettings(brivelSettings: BrivelSettings): void {
    this.account.updateContactIsMe({ ...this.account.getCurrentUser(), brivelSettings });
  }

  private switchTo(userAccountId: number, userHash: string): void {
    void this.toasts.presentToast('contacts.switchingAccounts');
    const details = { userAccountId, userHash, lastClubCode: this.currentClub.club, noPushTokens: false };
    void this.account.switchTo(details);
  }
}

/** Removes `clubData` if it isn't an object, because the server would store the wrong value. */
function withSoundClubData(profile: ProfileUpdate): ProfileUpdate {
  const clubData: unknown = profile.address?.clubData;
  if (!profile.address || clubData === undefined || isRecord(clubData)) return profile;
  console.warn('Club data is no record', clubData);
  return { ...profile, address: { ...profile.address, clubData: undefined } };
}

const isRecord = (value: unknown) => !!value && typeof value === 'object' && !Array.isArray(value);
