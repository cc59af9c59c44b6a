import { computed, inject, signal, type Signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ClubService } from '@app/session/data/club.service';
import { StoredLabelsService } from '@app/session/data/stored-labels.service';
import { isInConversation } from '@common/conversations';
import {
  currentManagerLabelIds,
  guardianIdsOf,
  isDeletedMember,
  isLive,
  labelsById,
  managesAnyLabel,
} from '@common/members';
import { wait } from '@common/wait';
import type { Conversation, ConversationUser } from '@common/wire/chats';
import type { Contact } from '@common/wire/contacts';
import type { CurrentUser } from '@common/wire/session';
import { findChildAndAdult, findOtherPerson, guardiansReadingAlong } from '../data/conversation-display';

/** How long each text about the members' activity is shown. */
const ACTIVITY_TEXT_MS = 2000;

interface ChatSubtitleOptions {
  conversation: Signal<Conversation | undefined>;
  currentUser: Signal<CurrentUser>;
  /** The members of the conversation by their ids. */
  userMap: Signal<ReadonlyMap<number, Contact | CurrentUser>>;
}

/** The texts below the title of an open chat. */
export class ChatSubtitle {
  private readonly addressBook = inject(AddressBookService);
  private readonly clubs = inject(ClubService);
  private readonly dates = inject(DateTimeService);
  private readonly language = inject(LanguageService);
  private readonly labels = toSignal(inject(StoredLabelsService).labels);

  /**
   * Tells a child and its guardians whether the adult in the chat is one of the child's coaches. Anybody can take the name
   * of a coach.
   */
  readonly coachNotice = computed(() => {
    const chat = this.options.conversation();
    const people = chat && findChildAndAdult(chat);
    const members: ReadonlyMap<number, Contact | CurrentUser> = this.options.userMap();
    const child = people && members.get(people.child.userAccountId);
    const adult = people && members.get(people.adult.userAccountId);
    const labels = this.labels();
    if (!child || !adult || !labels) return '';

    const ownId = this.options.currentUser().userAccountId;
    const isGuardian = guardianIdsOf(child, chat.addressBookId).includes(adult.userAccountId);
    if (isGuardian || adult.userAccountId === ownId) return '';

    const officersTitle = adult.address?.clubAccesses?.title;
    if (officersTitle) return officersTitle;
    if ('voucherAdministrator' in adult && adult.voucherAdministrator) {
      return this.language.text('chatView.administrator');
    }

    const teams = labelsById(labels);
    const childsTeamIds = (child.addressLabels ?? []).filter(isLive).map((place) => place.contactLabelId);
    const managedIds = currentManagerLabelIds(adult.addressLabels ?? [], teams);
    const key = managesAnyLabel(managedIds, childsTeamIds, teams) ? 'coach' : 'noCoach';
    const isOwnChat = child.userAccountId === ownId;
    return this.language.text(`chatView.${key}.${isOwnChat ? 'yours' : 'childs'}`, { name: child.firstName });
  });
  /**
   * The first name of the other person if they have left the club. The page then warns that they may not read new
   * messages.
   */
  readonly departedPartnerName = computed(() => {
    const chat = this.options.conversation();
    if (chat?.conversationType !== 'Standard') return '';

    const partner = findOtherPerson(chat, this.options.currentUser());
    const contact = partner && this.options.userMap().get(partner.userAccountId);
    return contact && isDeletedMember(contact) ? contact.firstName : '';
  });
  /** Tells people who write to a child which guardians can read the messages, too. */
  readonly guardiansNotice = computed(() => {
    const chat = this.options.conversation();
    const guardians = chat ? guardiansReadingAlong(chat, this.options.currentUser()) : [];
    const names = this.listFirstNames(guardians);
    if (!names) return '';
    return this.language.text('chatView.readsAlong', { names, count: guardians.length });
  });
  private readonly activityText = signal('');
  readonly statusText = computed(() => {
    const { info } = this.options.conversation() ?? {};
    return info?.style ? info.message : this.activityText();
  });

  constructor(private readonly options: ChatSubtitleOptions) {}

  /** Shows for a moment below the title when the other person was last active, or who the members of the group are. */
  async doActivityCheck(chat: Conversation): Promise<void> {
    const ownId = this.options.currentUser().userAccountId;
    const otherMembers = chat.conversationUsers.filter(
      (user) => isInConversation(user) && user.userAccountId !== ownId,
    );
    const [firstMember] = otherMembers;
    if (!firstMember) return;

    if (chat.conversationType === 'Standard') {
      const lastActivity = await this.describeLastActivity(firstMember, chat);
      await this.showActivityTexts(lastActivity ? [lastActivity] : []);
      return;
    }

    const memberNames = this.listFirstNames(otherMembers);
    // This text invites people to tap the title for the group's details. In a match's chat, the title opens the event.
    const detailsHint = `>>> ${this.language.text('chatView.groupDetails')}`;
    const isMatchChat = (chat.eventFixtureId ?? 0) > 0;
    await this.showActivityTexts(isMatchChat ? [memberNames] : [detailsHint, memberNames]);
  }

  private async describeLastActivity(member: ConversationUser, chat: Conversation): Promise<string> {
    const [contact] = await this.addressBook.updateUserActivity([member.userAccountId]);
    const lastActiveAt = contact?.lastActive ?? 0;
    if (lastActiveAt > 0) {
      return this.language.text('chatView.lastActive', { time: this.dates.toRelative(lastActiveAt) });
    }
    // The support's assistant always answers, so the page never says that the support isn't active.
    const isWithSupport =
      chat.addressBookId === this.clubs.SUPPORT_USER.addressBookId &&
      !this.options.currentUser().isSupportUser;
    return isWithSupport ? '' : this.language.text('chatView.notActive');
  }

  /** Shows each text for a moment below the title. */
  private async showActivityTexts(texts: readonly string[]): Promise<void> {
    for (const text of texts) {
      this.activityText.set(text);
      await wait(ACTIVITY_TEXT_MS);
    }
    this.activityText.set('');
  }

  private listFirstNames(people: readonly { firstName: string }[]): string {
    const firstNames = people.map(({ firstName }) => firstName);
    return new Intl.ListFormat(this.language.locale()).format(firstNames);
  }
}
