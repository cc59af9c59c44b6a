import { inject, Service } from '@angular/core';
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

/** What the teams are for. For "broadcast" and "forwardMessage", no page opens, and all possible teams are returned. */
export type TeamPurpose = 'chat' | 'broadcast' | 'forwardMessage' | 'push' | 'event';

export interface TeamOptions {
  eventType?: string;
  /** The translation key of the heading. By default, the heading depends on the type of event. */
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
@Service()
export class ChooseTeamService {
  private readonly rights = inject(RightsService).rights;
  private readonly alerts = inject(AlertsService);
  private readonly labels = inject(ContactLabelService);
  private readonly modals = inject(ModalService);
  private readonly resolution = inject(ResolutionService);
  private readonly toasts = inject(ToastService);

  /** Lets the person choose several teams. Returns undefined if they cancel. */
  chooseTeams(
    user: CurrentUser,
    purpose: TeamPurpose,
    options: TeamOptions,
  ): Promise<ContactLabel[] | undefined> {
    return this.chooseTeam(user, purpose, options, true);
  }

  /** Returns the chosen teams, or undefined if the person cancels. */
  async chooseTeam(
    user: CurrentUser,
    purpose: TeamPurpose,
    options: TeamOptions = {},
    selectMultiple = false,
  ): Promise<ContactLabel[] | undefined> {
    let selectableTeams = await this.findSelectableTeams(user, purpose, options);
    if (purpose === 'broadcast' || purpose === 'forwardMessage') return selectableTeams;

    if (!hasSelectableTeam(selectableTeams, options)) {
      const wasTeamFormOpened = await this.offerToCreateTeam();
      if (!wasTeamFormOpened) return undefined;

      selectableTeams = await this.findSelectableTeams(user, purpose, options);
      if (!hasSelectableTeam(selectableTeams, options)) return undefined;
    }
    const inputs = {
      myTeams: selectableTeams,
      selectMultiple: selectMultiple && !options.notMultiple,
      allSections: purpose === 'chat' || !!options.allSections || options.eventType === 'Social',
      selectedTeams: options.contactLabelIds ?? [],
      allowNone: !!options.allowNone,
      hasOldDeletedGroups: !!options.deletedCLinProduct?.length,
      title: options.title ?? titleKeyFor(options.eventType),
    };
    const modalOptions = this.resolution.isMobileResolution ? {} : bottomSheet;
    return this.modals.open(chooseTeams, inputs, modalOptions);
  }

  /**
   * Checks that there is a team to invite, before the signed-in person fills in a form for an event. If there is none,
   * offers to create one.
   */
  async ensureTeamExists(user: CurrentUser, eventType: string): Promise<boolean> {
    const hasTeam = async () => {
      const teams = await this.findSelectableTeams(user, 'event', { eventType });
      return hasSelectableTeam(teams, { eventType });
    };
    if (await hasTeam()) return true;

    const wasTeamFormOpened = await this.offerToCreateTeam();
    return wasTeamFormOpened && hasTeam();
  }

  /**
   * Tells the signed-in person that there are no teams, and offers to create one. Returns true if the form for a new
   * team was opened.
   */
  private async offerToCreateTeam(): Promise<boolean> {
    const { clubAdmin, canSetUpClub } = this.rights();
    if (!canSetUpClub) {
      void this.toasts.presentToast(clubAdmin ? 'chooseTeam.noneInClub' : 'chooseTeam.none');
      return false;
    }
    const wantsTeam = await this.alerts.confirm('chooseTeam.noneInClub', undefined, 'chooseTeam.add');
    if (!wantsTeam) return false;

    const { createTeam } = await import('@app/manage-club/manage-club.screens');
    await this.modals.open(createTeam, { contactLabelId: 'new', createTeamModal: true });
    return true;
  }

  /** If the signed-in person can create events for only one team, returns this team. */
  async findOnlyTeam(user: CurrentUser, eventType: string): Promise<ContactLabel | undefined> {
    const labels = await this.findSelectableTeams(user, 'event', { eventType });
    const teams = labels.filter(({ displayTeam }) => displayTeam);
    return teams.length === 1 ? teams[0] : undefined;
  }

  /**
   * Returns the teams, groups and sections that the signed-in person can choose. Teams that were chosen before stay in
   * the list.
   */
  private async findSelectableTeams(
    user: CurrentUser,
    purpose: TeamPurpose,
    { eventType, contactLabelIds = [] }: TeamOptions,
  ): Promise<ContactLabel[]> {
    const { addressLabels } = user;
    const canInviteAllTeams = eventType === 'Social' || canManageAllEvents(user);
    const getsAllTeams = this.rights().clubAdmin || (purpose === 'event' && canInviteAllTeams);
    const managedTeams = await firstDefinedValue(
      this.labels.getLabelsIManage(addressLabels, { wholeTree: getsAllTeams }),
    );
    const managedIds = new Set(managedTeams.map(({ contactLabelId }) => contactLabelId));
    const otherChosenIds = contactLabelIds.filter((id) => !managedIds.has(id));
    const isForChat = purpose === 'chat' || purpose === 'forwardMessage';
    const needsOtherTeams = isForChat || otherChosenIds.length > 0;
    if (getsAllTeams || !needsOtherTeams) return managedTeams;

    const ownAddressLabels = isForChat ? (addressLabels ?? []).filter(isLive) : [];
    const ownIds = ownAddressLabels.map(({ contactLabelId }) => contactLabelId);
    const selectableIds = new Set([...otherChosenIds, ...managedIds, ...ownIds]);
    const allLabels = await firstDefinedValue(
      this.labels.getLabelsIManage(addressLabels, { wholeTree: true }),
    );
    return allLabels.filter((label) => {
      const isRegistrationGroup = label.displayRegistration && !label.displayTeam;
      return selectableIds.has(label.contactLabelId) && !isRegistrationGroup;
    });
  }
}

function titleKeyFor(eventType = ''): string {
  const hasOwnTitle = ['Training', 'Social'].includes(eventType);
  return hasOwnTitle ? `chooseTeam.title${eventType}` : 'chooseTeam.title';
}

/** Whether there is a suitable team or group. Matches and training need a team. */
function hasSelectableTeam(labels: ContactLabel[], { eventType = '' }: TeamOptions): boolean {
  const needsTeam = ['Fixture', 'Training'].includes(eventType);
  return needsTeam ? labels.some(({ displayTeam }) => displayTeam) : labels.length > 0;
}
