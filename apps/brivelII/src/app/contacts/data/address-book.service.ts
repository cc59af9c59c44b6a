import { inject, Service, signal } from '@angular/core';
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
  SignInConsent,
  UserActivity,
} from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import type { Request } from '@common/wire/wire';
import { AddressBook } from './address-book';
import { defaultContactsFilter } from './contacts-filter';
import {
  linkEmails,
  linkEmailsIn,
  removeMemberEmails,
  type EmailOwner,
  type GetLinkText,
} from './email-links';
import { ensureAddress } from './with-address';

/** How long the last activity of a single member is cached. */
const ACTIVITY_CACHE_MS = MINUTE_MS;

/** Replaces the normal toasts for changes that the app makes by itself, so that no error message appears. */
const silentToasts = { presentToast: async () => undefined };

export type ProfileResult =
  | 'continue'
  /** The profile now belongs to another account, which is signed in after a second. */
  | 'switchUser'
  | 'unknownError'
  /** Another account has this email address. `existing` is "passwordRequired" or "passwordIncorrect". */
  | { existing: string; existingUserId?: number };

interface ActivityRequest {
  requestedAt: number;
  answer: Promise<UserActivity[]>;
}

/** The members of the club, and the requests that change them. */
@Service()
export class AddressBookService extends AddressBook {
  private readonly alerts = inject(AlertsService);
  private readonly logOut = inject(LogOutService);
  private readonly userActions = inject(UserActionService);
  private readonly feedback = inject(FeedbackService);
  private readonly emails = inject(EmailService);
  /** The last request for the activity of each member, by their id. */
  private readonly activityCache = this.clubs.createClubState<Map<number, ActivityRequest>>();
  /** The new ids of members who have moved to another account on this device, by their previous ids. */
  private readonly newIds = signal<ReadonlyMap<number, number>>(new Map());

  /**
   * Adds somebody to the club, and shows the result. Returns false if this fails, or if the person has changed their mind
   * after reading why the club had removed somebody.
   */
  async inviteUser(
    person: NewContact & Pick<Request<'inviteUser'>, 'isReturnConfirmed'>,
    contactLabelId: number,
    clubRoleId: number,
    showResult: (message: string, header: string) => unknown = (message, header) =>
      this.showInvitationResult(message, header),
  ): Promise<Contact | false> {
    const inactive = !!this.currentClub.registrationSettings?.newMembersInactive;
    const invitation = {
      ...person,
      address: { inactive, ...person.address },
      contactLabelId,
      clubRoleId,
    };
    const errorToasts = {
      presentToast: async (message: string) => {
        void showResult(message, '');
      },
    };
    const request = this.socket.request('inviteUser', invitation);
    const answer = await toastOnError(errorToasts, request, ({ message }) =>
      this.feedback.sendFeedback('ERROR invite contacts error', message),
    );
    if (!answer) return false;

    if (answer.removedAdult) {
      const isReturnConfirmed = await this.confirmReturn(answer.removedAdult);
      const confirmedPerson = { ...person, isReturnConfirmed };
      return isReturnConfirmed && this.inviteUser(confirmedPerson, contactLabelId, clubRoleId, showResult);
    }

    const name = { fullName: fullName(person) };
    const { contact, message = '' } = answer;
    if (!contact || message.includes('already part')) {
      const header = this.language.text('contactDetail.resendInviteMsg.reInvite', name);
      void showResult(await this.explainMissingInvitation(person, message), header);
      return false;
    }
    if (contact.userAccountId === this.account.getCurrentUser().userAccountId) {
      void this.alerts.showMessage('contacts.inviteNotSent', 'contacts.cantInviteSelf');
      return false;
    }

    await this.missingMembers.mergeServerContacts([contact]);
    const wasInvitationSent = contact.address.invitationDateTimestamp > 0;
    const successText = wasInvitationSent ? 'contacts.inviteSent' : 'contacts.userAdded';
    void showResult('', this.language.text(successText, name));
    this.userActions.recordOnce('invite1Contact');
    return contact;
  }

  /** Shows the club's notes about an adult whom it has removed, perhaps to protect a child. */
  private confirmReturn(removedAdult: { name: string; notes: string }): Promise<boolean> {
    const text = (key: string) => this.language.text(`contacts.removedBefore.${key}`, removedAdult);
    return this.alerts.confirm(text('title'), text('text'), text('yes'), text('no'));
  }

  /** A message says why somebody wasn't invited, and stays until it has been read. */
  private showInvitationResult(message: string, header: string): Promise<unknown> {
    return message
      ? this.toasts.presentToastWithOptions(message, header)
      : this.toasts.presentToast(message, header);
  }

  /** Says why somebody wasn't invited: they are in the club already, or another member has their contact details. */
  private async explainMissingInvitation(person: NewContact, serverMessage: string): Promise<string> {
    const owner = await this.findAddressOwner(person);
    const name = fullName(owner ?? person);
    if (serverMessage.includes('is waiting')) return this.language.text('contacts.isWaiting', { name });
    if (serverMessage.includes('already part')) return this.language.text('contacts.alreadyMember', { name });

    // Coaches don't see the contact details of people in other teams.
    return this.language.text(owner ? 'contacts.addressTaken' : 'contacts.addressHidden', { name });
  }

  /** Finds the member with these contact details. Asks the server if the app doesn't know all members yet. */
  private async findAddressOwner(person: NewContact): Promise<Contact | undefined> {
    const knownOwner = this.findMemberByContactDetails(person);
    if (knownOwner || !person.email) return knownOwner;

    const answer = await toastOnError(silentToasts, this.getContactSyncEmails([person.email]));
    return answer ? answer[0]?.contact : undefined;
  }

  async addGuardian(dependantUserId: number, guardianUserId: number): Promise<void> {
    const relation = { guardianUserId, dependantUserId, guardian: true, relationshipType: 'Guardian' };
    const answer = await toastOnError(this.toasts, this.socket.request('addUserRelation', relation));
    if (answer) {
      await this.getMissingContactList([dependantUserId, guardianUserId]);
    }
  }

  findMemberByContactDetails(details: Pick<NewContact, 'email' | 'mobileNumber'>): Contact | undefined {
    const { mobileNumber } = details;
    const email = details.email?.trim().toLowerCase();
    const hasEmail = (contact: Contact) => !!email && contact.email?.toLowerCase() === email;
    const hasNumber = (contact: Contact) =>
      !!mobileNumber && contact.mobiles?.some(({ number }) => number === mobileNumber);
    return this.getViewAddressBook().find(
      (contact) => !isDeletedMember(contact) && (hasEmail(contact) || hasNumber(contact)),
    );
  }

  async resendInvite(targetUserAccountId: number, contactLabelId: number, clubRoleId: number): Promise<void> {
    const member = this.getContactSync(targetUserAccountId);
    const name = { fullName: member ? fullName(member) : '' };
    const text = (key: string) => this.language.text(`contactDetail.resendInviteMsg.${key}`, name);
    let answer: InvitationReply;
    try {
      answer = await this.socket.request('resendInvite', { targetUserAccountId, contactLabelId, clubRoleId });
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      if (!isWorthReporting(error)) return;

      const isNumberInvalid = error.serverMessage.includes('did not seem to be a phone');
      if (isNumberInvalid) return this.toasts.presentToast(text('noPhone'), text('error'));
      return this.toasts.presentToast(error.message);
    }

    const wasJustInvited = answer.message?.includes('isnt old');
    if (!answer.contact || wasJustInvited) {
      return this.toasts.presentToast(text('waitAnHour'), text('reInvite'));
    }
    await this.missingMembers.mergeServerContacts([answer.contact]);
    return this.toasts.presentToast(this.language.text('contacts.inviteSent', name));
  }

  /** Deletes a member. If they are in the club twice, `remainingAccountId` is the account that stays. */
  async markAsDeleted(targetUserAccountId: number, remainingAccountId?: number): Promise<Contact | false> {
    const fields: Request<'deleteContact'> = { targetUserAccountId };
    if (remainingAccountId) {
      fields.sameAs = remainingAccountId;
    }
    const answer = await toastOnError(this.toasts, this.socket.request('deleteContact', fields));
    if (!answer) return false;

    const member = this.getLoadedContact(targetUserAccountId) ?? answer.deletedContact;
    const now = Date.now();
    // Some lists read the date from `address`, so it has to be set there as well.
    const deletedMember = { ...member, deleted: now, address: { ...member.address, deleted: now } };
    await this.missingMembers.mergeServerContacts([deletedMember]);
    this.teamMembershipsChanged.next();
    return deletedMember;
  }

  /** Saves a profile. Its `address` must be complete, because the server may replace the stored one with it. */
  async updateProfile(profile: ProfileUpdate): Promise<ProfileResult> {
    const { userAccountId } = this.account.getCurrentUser();
    try {
      const saved = await this.socket.request('updateProfile', withoutInvalidClubData(profile));
      const isSignedInPerson = saved.userAccountId === userAccountId;
      if (isSignedInPerson) {
        await this.showOwnSavedProfile(saved.lastEdited);
      } else if (saved.targetUserAccountId) {
        await this.reloadContact(saved.targetUserAccountId);
        this.rememberNewId(profile.targetUserAccountId, saved.targetUserAccountId);
      } else {
        this.switchToAccount(saved.userAccountId, saved.userHash ?? '');
        return 'switchUser';
      }

      if (saved.toConfirm) {
        const ownText = this.language.text('contacts.toConfirmOwn', { email: profile.email });
        this.announceConfirmation(profile.targetUserAccountId ?? userAccountId, saved.consent, ownText);
      }
      return 'continue';
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      return this.handleProfileRefusal(error);
    }
  }

  /** An open page of a member calls this, because the member may get another id if their email address changes. */
  currentIdOf(userAccountId: number): number {
    const newId = this.newIds().get(userAccountId);
    return newId ? this.currentIdOf(newId) : userAccountId;
  }

  private rememberNewId(previousId: number | undefined, newId: number): void {
    if (!previousId || previousId === newId) return;

    const newIds = new Map(this.newIds()).set(previousId, newId);
    // The member may have had this id before.
    newIds.delete(newId);
    this.newIds.set(newIds);
  }

  private async showOwnSavedProfile(lastEdited: number | undefined): Promise<void> {
    const user = this.account.getCurrentUser();
    const editedUser = lastEdited ? { ...user, lastEdited } : user;
    this.account.updateCheckedProfile(editedUser);
    await this.reloadContact(user.userAccountId);
    void this.toasts.presentToast('contacts.updateSaved');
  }

  private switchToAccount(userAccountId: number, userHash: string): void {
    void this.toasts.presentToast('contacts.switchingAccounts');
    const account = { userAccountId, userHash, lastClubCode: this.currentClub.club, noPushTokens: false };
    void this.account.switchTo(account);
  }

  private handleProfileRefusal(error: RequestError): ProfileResult {
    void this.toasts.presentToast(error.message);
    const data = (error.data ?? {}) as { existing?: string; existingUserId?: number };
    if (data.existing) return { existing: data.existing, existingUserId: data.existingUserId };

    if (error.reason === 'refused') {
      void this.explainProfileRefusal(error);
    }
    return 'unknownError';
  }

  private async explainProfileRefusal(error: RequestError): Promise<void> {
    const { serverMessage } = error;
    const hasSessionEnded = serverMessage.includes('Requested Address is not owned');
    const feedbackTitle = hasSessionEnded ? 'UPDATE PROFILE ERROR HANDLED' : 'UPDATE PROFILE';
    this.feedback.sendFeedback(`${feedbackTitle} : ${serverMessage}`, serverMessage);

    const key = `contacts.profileRefused.${hasSessionEnded ? 'lost' : 'other'}`;
    await this.alerts.showMessage(key, this.language.text(`${key}Text`, { refusal: error.message }));
    if (hasSessionEnded) {
      stopAskingAboutChanges();
      await this.logOut.logout();
    }
  }

  /**
   * Saves some fields of a member, and returns the changed contacts. A `persisted` request waits on the device until
   * there is a connection.
   */
  async updateProfileFields(
    update: ProfileFieldsUpdate,
    { persisted = false } = {},
  ): Promise<Contact[] | false> {
    const options = persisted ? { persisted, club: this.currentClub.club } : {};
    const answer = await toastOnError(this.toasts, this.socket.request('updateProfile', update, options));
    if (!answer) return false;

    if (answer.toConfirm) {
      const number = update.updateFields.mobiles?.[0]?.number ?? '';
      const ownText = this.language.text('contacts.toConfirmNumber', { number });
      this.announceConfirmation(update.targetUserAccountId, answer.consent, ownText);
    }
    const contacts = answer.contacts ?? [];
    await this.missingMembers.mergeServerContacts(contacts);
    return contacts;
  }

  /**
   * Says where the link was sent with which a new email address or phone number has to be confirmed. `ownText` says it
   * if the link went to the new address. Otherwise, `consent` says who was asked.
   */
  private announceConfirmation(memberId: number, consent: SignInConsent | undefined, ownText: string): void {
    void this.toasts.presentToastWithOptions(consent ? this.explainConsent(memberId, consent) : ownText);
  }

  private explainConsent(memberId: number, consent: SignInConsent): string {
    const name = this.getContactSync(memberId)?.firstName;
    if (consent.from === 'parents') return this.language.text('contacts.consent.parents', { name });

    // Somebody who sees the app as another member, through an administrator's link, isn't signed in as this member.
    const isOwnProfile = memberId === this.account.getCurrentUser().userAccountId;
    const key = isOwnProfile ? 'contacts.consent.own' : 'contacts.consent.member';
    return this.language.text(key, { name, address: consent.address });
  }

  /**
   * Saves one of two settings. With `optimise`: whether the app may tidy up the signed-in person's chats. Without it:
   * when the app last did so.
   */
  saveOptimiseChats(optimise?: boolean, reset = false): Promise<boolean> {
    const { address, userAccountId } = this.account.getCurrentUser();
    if (!address) return Promise.resolve(false);

    const changedSettings = optimiseChatsSettings(optimise, reset);
    const save = async (brivelSettings: BrivelSettings, before: SettingsBefore) => {
      const update = {
        addressId: address.addressId,
        addressBookId: address.addressBookId,
        targetUserAccountId: userAccountId,
        before,
        updateFields: { brivelSettings },
      };
      const contacts = await this.updateProfileFields(update, { persisted: true });
      return contacts ? brivelSettings : false;
    };
    return this.showAndSaveSettings((settings) => ({ ...settings, ...changedSettings }), save);
  }

  /** Hides a member's chats from the signed-in person. Returns false if this couldn't be saved. */
  blockUser(userAccountId: number): Promise<boolean> {
    return this.saveBlockedUsers((blockedIds) => {
      const otherIds = blockedIds.filter((id) => id !== userAccountId);
      return [...otherIds, userAccountId];
    });
  }

  unBlockUser(userAccountId: number): Promise<boolean> {
    return this.saveBlockedUsers((blockedIds) => blockedIds.filter((id) => id !== userAccountId));
  }

  clearBlockedUsers(): Promise<boolean> {
    return this.saveBlockedUsers(() => []);
  }

  /** Makes a member an administrator of the club, or removes this right. */
  async clubAdmin(targetUserAccountId: number, action: 'add' | 'remove'): Promise<'success' | false> {
    const request = this.socket.request('clubAdmin', { targetUserAccountId, action });
    const answer = await toastOnError(this.toasts, request);
    if (!answer) return false;

    await this.missingMembers.mergeServerContacts([answer.contact]);
    return 'success';
  }

  connectedDevices(targetUserAccountId: number) {
    return toastOnError(this.toasts, this.socket.request('connectedDevices', { targetUserAccountId }));
  }

  /** Returns the member's events between two times, or false if they can't be loaded. */
  async getContactsAttendance(
    targetUserAccountId: number,
    from: number,
    to: number,
  ): Promise<EventFixture[] | false> {
    const request = this.socket.request('getContactsAttendance', { targetUserAccountId, from, to });
    const answer = await toastOnError(this.toasts, request);
    return answer ? answer.eventFixtures : false;
  }

  /** Loads when members were last active. For a single member, an answer from the last minute is used again. */
  async updateUserActivity(userAccountIds: number[]): Promise<UserActivity[]> {
    const [firstId] = userAccountIds;
    if (firstId === undefined) return [];
    if (userAccountIds.length > 1) return this.requestUserActivity(userAccountIds);

    const cachedRequests = this.activityCache.value ?? new Map<number, ActivityRequest>();
    const lastRequest = cachedRequests.get(firstId);
    if (lastRequest && Date.now() - lastRequest.requestedAt < ACTIVITY_CACHE_MS) return lastRequest.answer;

    const answer = this.requestUserActivity(userAccountIds);
    this.activityCache.next(new Map(cachedRequests).set(firstId, { requestedAt: Date.now(), answer }));
    return answer;
  }

  /** Creates a temporary credential for a link that signs a member in. Returns undefined if the server refuses. */
  async createSignInCredential(userAccountId: number, purpose: LinkPurpose): Promise<string | undefined> {
    const request = this.socket.request('userActivity', { userAccountIds: [userAccountId], purpose });
    const answer = await toastOnError(this.toasts, request);
    if (!answer) return undefined;
    return answer.userData[0]?.identifier || undefined;
  }

  /** Finds the members with these email addresses. Asks the server about addresses that the app doesn't know. */
  async getContactSyncEmails(emails: string[]): Promise<{ email: string; contact?: Contact }[]> {
    const contactsByEmail = new Map(
      this.getViewAddressBook().map((contact) => [contact.email.toLowerCase(), contact]),
    );
    const knownContacts = emails.flatMap((email) => {
      const contact = contactsByEmail.get(email.toLowerCase());
      return contact ? [{ email, contact }] : [];
    });
    const unknownEmails = emails.filter((email) => !contactsByEmail.has(email.toLowerCase()));
    if (!unknownEmails.length) return knownContacts;

    const { addressBookId } = this.currentClub;
    const answer = await this.socket.request('getContacts', { addressBookId, userNames: unknownEmails });
    const loadedContacts = answer.contacts.map(ensureAddress);
    const otherContacts = unknownEmails.map((email) => {
      const contact = loadedContacts.find((member) => member.email.toLowerCase() === email.toLowerCase());
      return { email, contact };
    });
    return [...knownContacts, ...otherContacts];
  }

  /**
   * Replaces members' email addresses in a text with links. Visitors can write to the members, but don't see the
   * addresses.
   */
  emailToWebLink(html: string): Promise<string> {
    return linkEmails(html, this.findMembersByEmail, this.encryptMemberId);
  }

  /** Replaces members' email addresses in a displayed page with links that hide the address. */
  async replaceEmailsWithLinks(page: Element, getLinkText?: GetLinkText): Promise<void> {
    await linkEmailsIn(page, this.findMembersByEmail, this.encryptMemberId, getLinkText);
  }

  /** Removes members' email addresses from texts that can't contain links. */
  removeMemberEmails(texts: readonly string[]): Promise<string[]> {
    return removeMemberEmails(texts, this.findMembersByEmail);
  }

  private readonly encryptMemberId = (userAccountId: number) =>
    this.emails.getEmbedEncryptedId(userAccountId);

  private readonly findMembersByEmail = async (emails: string[]): Promise<Map<string, EmailOwner>> => {
    const members = new Map<string, EmailOwner>();
    for (const { email, contact } of await this.getContactSyncEmails(emails)) {
      if (contact) {
        members.set(email, contact);
      }
    }
    return members;
  };

  private async requestUserActivity(userAccountIds: number[]): Promise<UserActivity[]> {
    const answer = await toastOnError(silentToasts, this.socket.request('userActivity', { userAccountIds }));
    if (!answer) return [];

    const lastActiveById = new Map(answer.userData.map((row) => [row.userAccountId, row.lastActive]));
    this.storedContacts.showWithoutStoring((contact) => {
      const lastActiveTimestamp = lastActiveById.get(contact.userAccountId);
      return lastActiveTimestamp ? { ...contact, lastActiveTimestamp } : contact;
    });
    return answer.userData;
  }

  /**
   * Saves the list of blocked members. Doesn't show the change before it is saved, because the app then loads the chats
   * again.
   */
  private saveBlockedUsers(change: (blockedIds: number[]) => number[]): Promise<boolean> {
    const changeFilter = (filter: ContactsFilter) => ({
      ...filter,
      blockedUserAccountIds: change(filter.blockedUserAccountIds ?? []),
    });
    return this.updateContactsFilter(changeFilter, { showImmediately: false });
  }

  /** Saves how lists of people are filtered and sorted, without changing which members are blocked. */
  saveContactsFilter(contactsFilter: ContactsFilter): Promise<boolean> {
    return this.updateContactsFilter(({ blockedUserAccountIds }) => ({
      ...contactsFilter,
      blockedUserAccountIds,
    }));
  }

  private updateContactsFilter(
    change: (filter: ContactsFilter) => ContactsFilter,
    options?: { showImmediately: boolean },
  ): Promise<boolean> {
    const changeFilter = (settings: BrivelSettings) => ({
      ...settings,
      contactsFilter: change(settings.contactsFilter ?? defaultContactsFilter),
    });
    return this.changeSettings(changeFilter, options);
  }

  /**
   * Changes the signed-in person's settings. Set `isQuiet` for changes that the app makes by itself. Then no error
   * message appears.
   */
  changeSettings(
    change: (settings: BrivelSettings) => BrivelSettings,
    { isQuiet = false, showImmediately = true } = {},
  ): Promise<boolean> {
    const toasts = isQuiet ? silentToasts : this.toasts;
    const save = async (brivelSettings: BrivelSettings, before: SettingsBefore) => {
      // Name the club. Otherwise, the answer would be lost if the person opened another club in the meantime.
      const options = { persisted: !isQuiet, club: this.currentClub.club };
      const request = this.socket.request('updateBrivelSettings', { brivelSettings, before }, options);
      const answer = await toastOnError(toasts, request);
      if (answer) return answer.brivelSettings;
      return isQuiet ? brivelSettings : false;
    };
    return this.showAndSaveSettings(change, save, showImmediately);
  }

  /**
   * Saves the new settings, and shows them at once. Then shows the server's version, which may contain changes from
   * another device.
   */
  private async showAndSaveSettings(
    change: (settings: BrivelSettings) => BrivelSettings,
    save: (settings: BrivelSettings, before: SettingsBefore) => Promise<BrivelSettings | false>,
    showImmediately = true,
  ): Promise<boolean> {
    const { brivelSettings } = this.account.getCurrentUser();
    // The server can only merge changes from two devices if the list of blocked people exists. So add an empty list.
    const contactsFilter = {
      ...defaultContactsFilter,
      blockedUserAccountIds: [],
      ...brivelSettings?.contactsFilter,
    };
    const previousSettings = { ...brivelSettings, contactsFilter };
    const newSettings = change(previousSettings);
    const saving = save(newSettings, { brivelSettings: previousSettings });
    if (showImmediately) {
      this.showSettings(newSettings);
    }
    const savedSettings = await saving;

    // Keep the changes that the person has made while the request was running.
    const currentSettings = this.account.getCurrentUser().brivelSettings ?? {};
    const shownSettings = showImmediately ? newSettings : previousSettings;
    this.showSettings(mergeChanges(shownSettings, savedSettings || previousSettings, currentSettings));
    return !!savedSettings;
  }

  private showSettings(brivelSettings: BrivelSettings): void {
    this.account.updateContactIsMe({ ...this.account.getCurrentUser(), brivelSettings });
  }
}

function optimiseChatsSettings(optimise: boolean | undefined, reset: boolean): BrivelSettings {
  if (optimise !== undefined) return { optimiseChats: optimise };
  return { lastOptimisedChats: reset ? 0 : Date.now() };
}

/** Removes `clubData` if it isn't an object, because the server would store the wrong value. */
function withoutInvalidClubData(profile: ProfileUpdate): ProfileUpdate {
  const clubData: unknown = profile.address?.clubData;
  const isValid = clubData === undefined || isRecord(clubData);
  if (!profile.address || isValid) return profile;

  console.warn('Club data is no record', clubData);
  return { ...profile, address: { ...profile.address, clubData: undefined } };
}

const isRecord = (value: unknown) => !!value && typeof value === 'object' && !Array.isArray(value);
