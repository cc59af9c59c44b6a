/*
 * Builds the action sheet for one invited person and carries out the entry that is chosen.
 * `openMenu` collects entries for the team, messages, payments and removal, each as a text key
 * with an optional `run` callback, and runs the callback that the sheet returns. Which entries
 * appear depends on the event type, on the manager's rights and on `isInTeam`, which most of the
 * groups consult. The work itself is left to the injected services. Since `autoProvided` is false,
 * an injector has to list the service as a provider before it can be used.
 */
import { Service, inject } from '@angular/core';
import { OpenChatService } from '@app/home/data/open-chat.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { escapeMarkup } from '@app/platform/data/markup';
import { SheetsService } from '@app/platform/data/sheets.service';
import { RightsService } from '@app/session/data/rights.service';
import { isSelected } from '@common/events';
import { dependantIdsOf } from '@common/members';
import type { EventFixture, EventUser } from '@common/wire/events';
import { EventFeesService } from './event-fees.service';
import { EventFixtureService } from './event-fixture.service';
import { EventPickersService } from './event-pickers.service';
import { EventRightsService } from './event-rights.service';
import { EventSelectionService } from './event-selection.service';
import { EventViewService } from './event-view.service';
import { answerOrTicket, lacksTicket } from './invited';
import { type InviteeRow } from './invitee-order';
import { isDraft } from './teamsheet.service';

/**
 * Each name is used twice: as part of a translation key and as the key of the finished message in
 * `sendEventMessage`. A new kind therefore needs a translation for every event type.
 */
type MemberMessage = 'messageNotSelected' | 'reminder' | 'quickChat';

/** An entry of the menu for a person. Without `run`, it only says why something isn't possible. */
interface MemberAction {
  /** The key of the text, below `events.detail.options`. */
  key: string;
  run?: () => Promise<unknown>;
  role?: 'destructive';
}

/** The menu of an invited person, with what a manager can do for them. */
@Service({ autoProvided: false })
export class MemberMenuService {
  private readonly view = inject(EventViewService);
  private readonly sheets = inject(SheetsService);
  private readonly selection = inject(EventSelectionService);
  private readonly pickers = inject(EventPickersService);
  private readonly events = inject(EventFixtureService);
  private readonly language = inject(LanguageService);
  private readonly dates = inject(DateTimeService);
  private readonly chatOpener = inject(OpenChatService);
  private readonly eventRights = inject(EventRightsService);
  private readonly fees = inject(EventFeesService);
  private readonly rights = inject(RightsService);

  /** Only treasurers can change what members owe. */
  private readonly canCreateCreditNotes = () => this.rights.rights().canManagePayments;

  /**
   * The event is read once here, and the entries keep that object in their callbacks.
   * `editEventRole` and `sendEventMessage` are the exceptions: they read the event again when they
   * run.
   */
  async openMenu(row: InviteeRow): Promise<void> {
    const event = this.view.event();
    if (!event) return;

    const actions = this.memberActions(row, event).map(({ key, run, role }) => ({
      label: `events.detail.options.${key}`,
      value: run,
      role,
      disabled: !run,
    }));
    const { firstName = '', lastName = '' } = row.eventUser.contact ?? {};
    // The sheet gives back the `value` of the chosen entry, which is its `run` function. Without a
    // choice there is nothing to call, hence the optional call below. Because the call is awaited,
    // a failing action also rejects `openMenu`.
    const runAction = await this.sheets.choose(`${firstName} ${lastName}`, actions);
    await runAction?.();
  }

  /**
   * The order here is the order in the sheet, with the destructive entry at the end.
   */
  private memberActions(row: InviteeRow, event: EventFixture): MemberAction[] {
    return [
      ...this.selectionActions(row, event),
      ...this.messageActions(row, event),
      ...this.paymentActions(row, event),
      this.removalAction(row, event),
    ];
  }

  /**
   * Somebody outside the team of a match gets both `select` and `draftSelection`; at other events
   * they get only `attended`. Once in the team of a match, they get `editPosition` instead. The
   * last two entries don't depend on any of this.
   */
  private selectionActions(row: InviteeRow, event: EventFixture): MemberAction[] {
    const isMatch = event.eventType === 'Fixture';
    const actions: MemberAction[] = [];
    if (!isInTeam(row)) {
      actions.push({ key: isMatch ? 'select' : 'attended', run: () => this.selection.select(row) });
    }
    if (isMatch && !isInTeam(row)) {
      actions.push({ key: 'draftSelection', run: () => this.selection.selectPlayerDraft(row) });
    }
    if (isMatch && isInTeam(row)) {
      actions.push({ key: 'editPosition', run: () => this.selection.editPosition(row) });
    }
    actions.push({ key: 'editEventRole', run: () => this.editEventRole(row) });
    actions.push({ key: 'viewAvailability', run: () => this.openMember(row) });
    return actions;
  }

  private paymentActions(row: InviteeRow, event: EventFixture): MemberAction[] {
    const { eventUser } = row;
    const { contact } = eventUser;
    const isMatch = event.eventType === 'Fixture';
    const actions: MemberAction[] = [];
    if (this.view.canCollectMoney()) {
      // Outside matches, a known contact can only be fined if the rights allow any amount to be
      // charged to them. Otherwise `noFine` has no `run`, so the sheet shows it disabled as an
      // explanation.
      const canFine = isMatch || !contact || this.eventRights.canChargeAnyAmount(contact);
      actions.push(
        canFine ? { key: 'assignFine', run: () => this.fees.assignFine(contact, event) } : { key: 'noFine' },
      );
    }
    // This depends neither on `canCollectMoney` nor on whether the event is cancelled, so a credit
    // note can still be given after a cancellation.
    if (contact && this.canCreateCreditNotes()) {
      actions.push({ key: 'assignCreditNote', run: () => this.fees.assignCreditNote(contact, event) });
    }
    // Nobody has to pay for a cancelled event.
    const canCharge = this.view.canCollectMoney() && !this.view.isCancelled();
    // A missing, zero or negative `teamConfirmed` counts as not confirmed.
    const isTeamConfirmed = (event.teamConfirmed ?? -1) > 0;
    if (canCharge && isMatch && isTeamConfirmed && isInTeam(row)) {
      actions.push({
        key: 'setUpMatchFee',
        run: () => this.fees.setUpMatchFees(event.eventFixtureId, eventUser.userAccountId, event),
      });
    }
    if (canCharge && lacksTicket(event, eventUser)) {
      actions.push({ key: 'assignTicket', run: () => this.assignTicket(eventUser, event) });
    }
    return actions;
  }

  /**
   * Somebody in the team, even as a draft, is first taken out of the team. The entry that removes
   * them from the event appears only when the menu is opened again after that.
   */
  private removalAction(row: InviteeRow, event: EventFixture): MemberAction {
    if (!isInTeam(row)) {
      return { key: 'remove', run: () => this.selection.remove(row), role: 'destructive' };
    }
    const isMatch = event.eventType === 'Fixture';
    return {
      key: isMatch ? 'unselect' : 'notAttended',
      run: () => this.selection.unselect(row),
      role: 'destructive',
    };
  }

  /**
   * Lets the manager pick a role and saves it. Nothing is saved if the picker returns no role.
   */
  private async editEventRole({ eventUser }: InviteeRow): Promise<void> {
    const event = this.view.event();
    if (!event) return;

    const role = await this.pickers.editEventRoleMenu(eventUser, event);
    if (!role) return;

    const { userAccountId, eventUserId, eventFixtureId } = eventUser;
    const isCleared = role.userType === 'clearEventRole';
    // `clearEventRole` is only a marker from the picker and isn't sent as a role. Without a role,
    // a person counts as a player again, except a parent whose child is invited, since then the
    // child is the one who plays.
    const roleFields = isCleared ? { userType: '', player: !this.hasInvitedChild(userAccountId) } : role;
    // `eventUserId` comes after the role's fields, so the id of this row wins over one that the
    // role might contain.
    const isSaved = await this.events.setEventUserType(eventFixtureId, userAccountId, {
      ...roleFields,
      eventUserId,
    });
    // Changes are only announced after a successful save.
    if (isSaved) {
      this.selection.debounceChanges();
    }
  }

  /**
   * Takes the contact of the parent from the summary, but looks for the children in the event's
   * own list. Without a contact or a list the answer is false, and `editEventRole` then makes the
   * person a player.
   */
  private hasInvitedChild(parentId: number): boolean {
    const invitees = this.view.event()?.eventUsersData?.data ?? [];
    const parent = this.view.summary()?.invited.find(({ userAccountId }) => userAccountId === parentId);
    if (!parent?.contact) return false;

    const childIds = dependantIdsOf(parent.contact, this.view.currentClub().addressBookId);
    return invitees.some(({ userAccountId }) => childIds.includes(userAccountId));
  }

  openMember({ eventUser }: InviteeRow): Promise<void> {
    return this.pickers.viewContact(eventUser.userAccountId, 'eventDetail');
  }

  /**
   * People in the team only get the quick chat. Reminders are for those who haven't answered, and
   * `messageNotSelected` needs a match in which at least one person is already selected.
   */
  private messageActions(row: InviteeRow, event: EventFixture): MemberAction[] {
    const actions: MemberAction[] = [
      { key: 'quickChat', run: () => this.sendEventMessage(row, 'quickChat') },
    ];
    if (isInTeam(row)) return actions;

    const hasAnswered = !!answerOrTicket(event, row.eventUser);
    if (!hasAnswered) {
      actions.push({ key: 'remindIndividual', run: () => this.sendEventMessage(row, 'reminder') });
    }
    const hasMatchTeam = event.eventType === 'Fixture' && this.view.selectedTeam().length > 0;
    if (hasMatchTeam) {
      actions.push({
        key: 'messageNotSelected',
        run: () => this.sendEventMessage(row, 'messageNotSelected'),
      });
    }
    return actions;
  }

  /** Opens the chat with a member, with a prepared message about the event. */
  private async sendEventMessage({ eventUser }: InviteeRow, kind: MemberMessage): Promise<void> {
    const event = this.view.event();
    if (!event) return;

    const { eventFixtureId, eventType, startDate } = event;
    // The key joins both names, so a reminder for a match uses `reminderFixture`. The message is
    // markup because of its link, so the first name has to be escaped before it is inserted.
    const text = this.language.text(`events.detail.eventMessage.${kind}${eventType}`, {
      startDateFormatted: this.dates.toFormat(startDate, 'cccc d LLLL'),
      firstName: escapeMarkup(eventUser.contact?.firstName ?? ''),
    });
    const eventName = this.language.text(`event.kind.${eventType}`);
    // `Number` ensures that nothing but a number gets into the attribute.
    const linkToEvent = (linkText: string) =>
      `<a class="internalLink" data-link="calendar/events/${Number(eventFixtureId)}">${linkText}</a>`;
    // All three messages are built, but only the one for `kind` is sent. The type makes the
    // compiler demand an entry for every kind.
    const messages: Record<MemberMessage, string> = {
      messageNotSelected: `${text} ${linkToEvent(`${eventName},`)} `,
      reminder: `RE ${linkToEvent(`${eventName}: `)} ${text}`,
      quickChat: `RE ${linkToEvent(`${eventName} `)} ${text}`,
    };
    await this.chatOpener.closeModalsAndOpenChat(eventUser.userAccountId, messages[kind]);
  }

  /**
   * The payment data is loaded again only after the promise of the charge page has resolved, and
   * not at all if it rejects.
   */
  private async assignTicket({ userAccountId }: EventUser, { eventFixtureId }: EventFixture): Promise<void> {
    await this.fees.openChargePage(eventFixtureId, { people: [userAccountId] });
    await this.events.reloadPaymentData(eventFixtureId);
  }
}

/** Whether somebody plays, or is in the draft team. */
export function isInTeam({ eventStatus, eventUser }: InviteeRow): boolean {
  // The three checks are alternatives, so a row counts as in the team as soon as one of them
  // holds. The menu treats draft and selected players alike for this reason.
  return eventStatus === 'selected' || isSelected(eventUser) || isDraft(eventUser);
}
