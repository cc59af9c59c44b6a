import { CdkFixedSizeVirtualScroll, CdkVirtualForOf, CdkVirtualScrollViewport } from '@angular/cdk/scrolling';
import {
  Component,
  computed,
  inject,
  input,
  linkedSignal,
  resource,
  signal,
  type OnDestroy,
  type OnInit,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ChooseTeamService } from '@app/contacts/data/choose-team.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ContactUtilsService } from '@app/contacts/data/contact-utils.service';
import { findReachableMembers } from '@app/contacts/data/member-picker';
import { EventFixtureUtilsService } from '@app/events/data/event-fixture-utils.service';
import { EventFixtureService } from '@app/events/data/event-fixture.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { ClubService } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ContactLabelIconComponent } from '@app/shared/components/contact-label-icon.component';
import { ContactRowComponent } from '@app/shared/components/contact-row.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { ClubMediaService } from '@app/shared/data/media/club-media.service';
import { rowHeight } from '@app/shared/data/row-height';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { keepPreviousValue } from '@app/shared/shallow-equal-computed';
import { isDeletedMember, isLive, isWaiting, labelsById, relativeIds } from '@common/members';
import type { ContactLabel } from '@common/wire/contacts';
import { TranslatePipe } from '@ngx-translate/core';
import { asyncScheduler, throttleTime } from 'rxjs';
import { ResourceTagComponent } from '../components/resource-tag.component';
import { UnpublishedComponent } from '../components/unpublished.component';
import { mediaKindTags } from '../data/media-filter';
import { MediaService } from '../data/media.service';
import {
  eventTag,
  getTagArray,
  isSameTarget,
  memberTag,
  teamTag,
  type PickedTag,
} from '../data/resource-tags';
import { searchTags, type TagSearchResult, type TagSearchRow } from '../data/tag-search';
import { closeUploadPage } from './upload-stack';

/** The list of members changes often while it is loading. To save work, the page updates only once in this time. */
const MEMBERS_UPDATE_INTERVAL_MS = 1000;

/** Selects the members, teams and events to tag on a photo or collection, or to filter the library by. */
@Component({
  selector: 'app-media-tag-picker',
  imports: [
    ionic,
    ModalHeadComponent,
    CdkFixedSizeVirtualScroll,
    CdkVirtualForOf,
    CdkVirtualScrollViewport,
    ContactLabelIconComponent,
    ContactRowComponent,
    DateTimePipe,
    ResourceTagComponent,
    TranslatePipe,
    UnpublishedComponent,
  ],
  templateUrl: './media-tag-picker.page.html',
  styleUrl: './media-tag-picker.page.css',
  host: { class: 'ion-page' },
})
export class MediaTagPickerComponent
  extends ModalScreen<{ checkedList: PickedTag[] }>
  implements OnInit, OnDestroy
{
  private readonly rights = inject(RightsService).rights;
  private readonly clubs = inject(ClubService);
  private readonly labelService = inject(ContactLabelService);
  private readonly eventUtils = inject(EventFixtureUtilsService);
  private readonly mediaUploads = inject(MediaService);
  private readonly teamChooser = inject(ChooseTeamService);
  private readonly contactUtils = inject(ContactUtilsService);

  readonly checkedList = input<readonly PickedTag[]>([]);
  /** The key of the photo to tag. Without it, the tags are for the whole collection. */
  readonly newsfeedItem = input<string>();
  /** True if this page is a modal of its own, false if it is a page in the modal for uploads. */
  readonly fromVimbly = input(false);
  readonly isMediaFilter = input<boolean>();
  /** True for a walk-on video, on which only one person can be tagged. */
  readonly isWalkon = input<boolean>();

  private readonly addressBook = inject(AddressBookService);
  private readonly areAllMembersLoaded = toSignal(this.addressBook.full2022AddressBookReady);
  private readonly members = toSignal(
    this.addressBook
      .watchViewAddressBook()
      .pipe(throttleTime(MEMBERS_UPDATE_INTERVAL_MS, asyncScheduler, { leading: true, trailing: true })),
  );
  private readonly labels = toSignal(this.labelService.currentContactLabels);
  private readonly currentUser = toSignal(inject(UserAccountService).currentUser, { requireSync: true });
  private readonly club = toSignal(this.clubs.currentClub, { requireSync: true });
  private readonly viewEvents = toSignal(inject(EventFixtureService).viewEvents);
  private readonly library = toSignal(inject(ClubMediaService).allMediaSub());

  protected readonly rowHeightPx = rowHeight(24, 44);
  protected readonly kinds = mediaKindTags;
  protected readonly searchTerm = signal('');
  protected readonly pickedTags = linkedSignal(() => [...this.checkedList()]);
  protected readonly isReady = computed(
    () => !!this.areAllMembersLoaded() && !!this.members() && !!this.labels(),
  );
  /** The user can also finish without any tags, if there were tags before. This removes them. */
  protected readonly canFinish = computed(
    () => this.pickedTags().length > 0 || this.checkedList().length > 0,
  );

  /**
   * Returns the ids of the members, teams or events that are tagged in the library. A filter offers all of these, even
   * if the user can't tag them. If the page isn't a filter, there are no ids.
   */
  private readonly getTaggedIds = computed(() => {
    const items = (this.isMediaFilter() && this.library()) || [];
    const tags = items.flatMap(({ resourceTags }) => resourceTags);
    return (targetType: string) => {
      const tagsOfType = tags.filter((tag) => tag.targetType === targetType);
      return new Set(tagsOfType.map(({ targetId }) => Number(targetId)));
    };
  });
  /** The ids of the user and their dependants. */
  private readonly familyIds = computed(() => {
    const { userAccountId, dependants } = this.currentUser();
    return new Set([userAccountId, ...relativeIds(dependants, this.club().addressBookId)]);
  });
  private readonly taggableMembers = computed(() => {
    const members = this.members() ?? [];
    const labels = this.labels();
    if (!labels) return [];

    const user = this.currentUser();
    const reachableMembers = findReachableMembers(members, {
      action: 'inviteToEvent',
      user,
      labels,
      club: this.club(),
      excludedIds: new Set<number>(),
      isAdministrator: this.rights().clubAdmin,
      isManagerOf: this.labelService.createManagerCheck(user),
    });
    const reachable = new Set(reachableMembers);
    const taggedIds = this.getTaggedIds()('USER_ACCOUNT');
    const otherMembers = members.filter((member) => {
      // People in the waiting room can't be tagged before the club accepts them.
      const isAccepted = !isWaiting(member) && !isDeletedMember(member);
      const isFamily = this.familyIds().has(member.userAccountId) && isAccepted;
      return (isFamily || taggedIds.has(member.userAccountId)) && !reachable.has(member);
    });
    return this.contactUtils.sortContacts([...otherMembers, ...reachableMembers]);
  });
  /** The teams that the user manages, and those of their family. */
  private readonly managed = resource({
    params: () => (this.labels() ? this.currentUser() : undefined),
    loader: ({ params }) => this.teamChooser.chooseTeam(params, 'broadcast'),
  });
  private readonly managedTeams = keepPreviousValue(this.managed.value);
  private readonly taggableTeams = computed(() => {
    const liveLabels = (this.labels() ?? []).filter(isLive);
    const liveLabelsById = labelsById(liveLabels);
    const taggedIds = [...this.getTaggedIds()('CONTACT_LABEL')];
    const taggedTeams = taggedIds.flatMap((id) => liveLabelsById.get(id) ?? []);
    const managedTeams = this.managedTeams();
    const ownTeams = [...(managedTeams ?? []), ...this.getFamilyTeams(liveLabelsById), ...taggedTeams];
    // Members without a team can choose from all teams. Otherwise they could only tag themselves.
    const hasNoTeam = !!managedTeams && !ownTeams.length;
    const offeredTeams = hasNoTeam ? liveLabels.filter(({ displayTeam }) => displayTeam) : ownTeams;
    const teamsWithoutDuplicates = new Map(offeredTeams.map((team) => [team.contactLabelId, team]));
    return [...teamsWithoutDuplicates.values()];
  });

  /** The teams and groups to which the user and their dependants belong. */
  private getFamilyTeams(liveLabelsById: ReadonlyMap<number, ContactLabel>): ContactLabel[] {
    const family = (this.members() ?? []).filter(({ userAccountId }) => this.familyIds().has(userAccountId));
    const memberships = family.flatMap(({ addressLabels }) => addressLabels.filter(isLive));
    const labels = memberships.flatMap(({ contactLabelId }) => liveLabelsById.get(contactLabelId) ?? []);
    const isTeamOrGroup = ({ displayTeam, displayRegistration }: ContactLabel) =>
      displayTeam || !displayRegistration;
    return labels.filter(isTeamOrGroup);
  }
  private readonly taggableEvents = computed(() => {
    const { addressBookId: clubId } = this.club();
    const clubEvents = (this.viewEvents() ?? []).filter(
      ({ addressBookId }) => !addressBookId || addressBookId === clubId,
    );
    return this.eventUtils.filterDraftEvents(clubEvents, this.currentUser());
  });
  protected readonly addTeamsToContact = computed(() =>
    this.contactUtils.createTeamsAdder(this.labels() ?? [], this.club().addressBookId),
  );
  /** The results of the search. For a walk-on video, only people can be tagged. */
  protected readonly currentMasterList = computed(() => {
    if (!this.searchTerm().trim()) return [];
    const getTeamNames = this.contactUtils.createTeamsFormatter(
      this.labels() ?? [],
      this.club().addressBookId,
    );
    return searchTags(this.searchTerm(), {
      people: this.taggableMembers(),
      teamsOf: getTeamNames,
      teams: this.isWalkon() ? [] : this.taggableTeams(),
      events: this.isWalkon() ? [] : this.taggableEvents(),
    });
  });

  protected readonly getRowKey = (_index: number, row: TagSearchRow): string | number => {
    if ('heading' in row) return row.heading;
    if ('person' in row) return `person ${row.person.userAccountId}`;
    if ('team' in row) return `team ${row.team.contactLabelId}`;
    return `event ${row.event.eventFixtureId}`;
  };

  ngOnInit(): void {
    void this.addressBook.waitForAllMembers();
    if (!this.fromVimbly()) {
      this.mediaUploads.updatePage('media-tags');
    }
  }

  ngOnDestroy(): void {
    if (!this.fromVimbly()) {
      this.mediaUploads.updatePage('collection-info');
    }
  }

  protected isChecked(result: TagSearchResult): boolean {
    const tagOfResult = createTag(result);
    return this.pickedTags().some((tag) => isSameTarget(tag, tagOfResult));
  }

  /** Adds the tag for a search result, or removes it. */
  protected checkIt(result: TagSearchResult): void {
    const tag = createTag(result);
    if (this.isChecked(result)) {
      this.remove(tag);
    } else if (this.isWalkon()) {
      this.pickedTags.set([tag]);
    } else {
      this.pickedTags.update((pickedTags) => [...pickedTags, tag]);
    }
  }

  protected remove(removedTag: PickedTag): void {
    this.pickedTags.update((pickedTags) => pickedTags.filter((tag) => !isSameTarget(tag, removedTag)));
  }

  protected isKindPicked(targetId: number): boolean {
    return this.pickedTags().some((tag) => tag.targetType === 'Filter' && tag.targetId === targetId);
  }

  /** Adds or removes the filter for a kind of media, such as walk-on videos. */
  protected toggleTag(targetId: number, label: string): void {
    const kindTag = { label, targetType: 'Filter', targetId };
    if (this.isKindPicked(targetId)) {
      this.remove(kindTag);
    } else {
      this.pickedTags.update((pickedTags) => [...pickedTags, kindTag]);
    }
  }

  /** Returns the tags to the page that has opened this one. */
  protected async done(): Promise<void> {
    const checkedList = this.pickedTags();
    if (this.isMediaFilter()) {
      await this.close({ checkedList: getTagArray(checkedList) });
    } else if (this.fromVimbly()) {
      await this.close({ checkedList });
    } else {
      this.mediaUploads.updateCheckedList(checkedList, this.newsfeedItem());
      await closeUploadPage();
    }
  }

  protected back(): Promise<void> {
    return closeUploadPage();
  }
}

function createTag(result: TagSearchResult): PickedTag {
  if ('person' in result) return memberTag(result.person);
  if ('team' in result) return teamTag(result.team);
  return eventTag(result.event);
}
