import { inject, Injectable } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ToastService } from '@app/platform/data/toast.service';
import { RightsService } from '@app/session/data/rights.service';
import { bottomSheet, ModalService } from '@app/shared/modal.service';
import { firstDefinedValue } from '@common/loadable';
import { isLive } from '@common/members';
import { canManageAllEvents } from '@common/rights';
import type { ContactLabel } from '@common/wire/contacts';
import type { CurrentUser } from '@common/wire/session';
import { chooseTeams } from '../contacts.screens';
import { ContactLabelService } from './contact-label.service';

/**
 * What the teams are chosen for. For "broadcast" and "forwardMessage", all possible teams are returned without a
 * question.
 */
export type TeamPurpose = 'chat' | 'broadcast' | 'forwardMessage' | 'push' | 'event';

export interface TeamOptions {
  eventType?: string;
  /** The key of a heading that replaces the one for the event's type. */
  title?: string;
  /** Allows groups and sections, too. */
  allSections?: boolean;
  notMultiple?: boolean;
  /** The ids of the teams that were chosen before. */
  contactLabelIds?: number[];
  allowNone?: boolean;
  /** Deleted teams that a product still contains. The product can't be saved with them. */
  deletedCLinProduct?: ContactLabel[];
}

/** Lets a person choose among the teams, groups and sections that they may use. */
@Injectable({ providedIn: 'root' })
export class ChooseTeamService {
  private readonly rights = inject(RightsService).rights;
  private readonly alerts = inject(AlertsService);
  private readonly labels = inject(ContactLabelService);
  private readonly modals = inject(ModalService);
  private readonly resolution = inject(ResolutionService);
  private readonly toasts = inject(ToastService);

  /** Returns the chosen teams, or undefined if the person cancels. */
  async chooseTeam(
    user: CurrentUser,
    purpose: TeamPurpose,
    options: TeamOptions = {},
    selectMultiple = false,
  ): Promise<ContactLabel[] | undefined> {
    let offered = await this.offered(user, purpose, options);
    if (purpose === 'broadcast' || purpose === 'forwardMessage') return offered;
    if (!isChoice(offered, options)) {
      if (await this.makeFirst()) {
        offered = await this.offered(user, purpose, options);
      }
      if (!isChoice(offered, options)) return undefined;
    }
    const inputs = {
      myTeams: offered,
      selectMultiple: selectMultiple && !options.notMultiple,
      allSections: purpose === 'chat' || !!options.allSections || options.eventType === 'Social',
      selectedTeams: options.contactLabelIds ?? [],
      allowNone: !!options.allowNone,
      hasOldDeletedGroups: !!options.deletedCLinProduct?.length,
      title: options.title ?? titleFor(options.eventType),
    };
    return this.modals.open(chooseTeams, inputs, this.resolution.isMobileResolution ? {} : bottomSheet);
  }

  /**
   * Whether there is a team to invite. If there is none, the person learns how to get one before they fill in a form.
   */
  async hasTeams(user: CurrentUser, eventType: string): Promise<boolean> {
    const isThere = async () => isChoice(await this.offered(user, 'event', { eventType }), { eventType });
    return (await isThere()) || ((await this.makeFirst()) && isThere());
  }

  /** Says that there are no teams. If the person can set up the club, they may create one now. */
  private async makeFirst(): Promise<boolean> {
    const { clubAdmin, canSetUpClub } = this.rights();
    if (!canSetUpClub) {
      void this.toasts.presentToast(clubAdmin ? 'chooseTeam.noneInClub' : 'chooseTeam.none');
      return false;
    }
    if (!(await this.alerts.confirm('chooseTeam.noneInClub', undefined, 'chooseTeam.add'))) return false;

    const { createTeam } = await import('@app/manage-club/manage-club.screens');
    await this.modals.open(createTeam, { contactLabelId: 'new', createTeamModal: true });
    return true;
  }

  /** The team for which the person can create events, if there is only one. Then they don't have to choose. */
  async onlyTeam(user: CurrentUser, eventType: string): Promise<ContactLabel | undefined> {
    const teams = (await this.offered(user, 'event', { eventType })).filter(({ displayTeam }) => displayTeam);
    return teams.length === 1 ? teams[0] : undefined;
  }

  /**
   * The teams that a person can choose. Administrators get all of them, and so does everybody who creates a social
   * event. Others get the teams that they manage, and for a chat also their own. Teams that were chosen before always
   * stay in the list.
   */
  private async offered(
    user: CurrentUser,
    purpose: TeamPurpose,
    { eventType, contactLabelIds = [] }: TeamOptions,
  ): Promise<ContactLabel[]> {
    const { addressLabels } = user;
    const mayInviteAll = eventType === 'Social' || canManageAllEvents(user);
    const isAdministrator = this.rights().clubAdmin || (purpose === 'event' && mayInviteAll);
    const managed = await firstDefinedValue(
      this.labels.getTeamsIManage(addressLabels, true, undefined, isAdministrator),
    );
    const chosen = contactLabelIds.filter((id) => !managed.some((label) => label.contactLabelId === id));
    const isForChat = purpose === 'chat' || purpose === 'forwardMessage';
    if (isAdministrator || (!isForChat && !chosen.length)) return managed;

    const mine = new Set([
      ...chosen,
      ...managed.map(({ contactLabelId }) => contactLabelId),
      ...(isForChat ? (addressLabels ?? []).filter(isLive).map(({ contactLabelId }) => contactLabelId) : []),
    ]);
    const tree = await firstDefinedValue(this.labels.getTeamsIManage(addressLabels, true, undefined, true));
    // Groups in which new members register are left out, unless they are teams.
    return tree.filter(
      (label) => mine.has(label.contactLabelId) && (label.displayTeam || !label.displayRegistration),
    );
  }
}

const titleFor = (eventType = '') =>
  ['Training', 'Social'].includes(eventType) ? `chooseTeam.title${eventType}` : 'chooseTeam.title';

/** Whether there is something to choose. Matches and training need a team, and not only a group. */
function isChoice(offered: ContactLabel[], { eventType = '' }: TeamOptions): boolean {
  const needsTeam = ['Fixture', 'Training'].includes(eventType);
  return offered.some(({ displayTeam }) => displayTeam || !needsTeam);
}
