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
  pickedTeam,
  type PickedTag,
} from '../data/resource-tags';
import { searchTags, type TagSearchResult, type TagSearchRow } from '../data/tag-search';
import { closeUploadPage } from './upload-stack';

const isTeam = ({ displayTeam }: ContactLabel) => displayTeam;

/** The address book changes often while it loads, so updates are limited. In milliseconds. */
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
  private readonly media = inject(MediaService);
  private readonly teamChooser = inject(ChooseTeamService);
  private readonly contactUtils = inject(ContactUtilsService);

  readonly checkedList = input<readonly PickedTag[]>([]);
  /** The key of the photo to tag. Without it, the tags are for the whole collection. */
  readonly newsfeedItem = input<string>();
  /** True if the page is opened as a modal, and not within the upload. */
  readonly fromVimbly = input(false);
  readonly isMediaFilter = input<boolean>();
  /** Allows only a single person. */
  readonly isWalkon = input<boolean>();

  private readonly addressBook = inject(AddressBookService);
  private readonly areAllMembersLoaded = toSignal(this.addressBook.full2022AddressBookReady);
  private readonly book = toSignal(
    this.addressBook
      .watchViewAddressBook()
      .pipe(throttleTime(MEMBERS_UPDATE_INTERVAL_MS, asyncScheduler, { leading: true, trailing: true })),
  );
  private readonly labels = toSignal(this.labelService.currentContactLabels);
  private readonly user = toSignal(inject(UserAccountService).currentUser, { requireSync: true });
  private readonly club = toSignal(this.clubs.currentClub, { requireSync: true });
  private readonly viewEvents = toSignal(inject(EventFixtureService).viewEvents);
  private readonly library = toSignal(inject(ClubMediaService).allMediaSub());

  protected readonly rowHeightPx = rowHeight(24, 44);
  protected readonly kinds = mediaKindTags;
  protected readonly searchTerm = signal('');
  protected readonly pickedTags = linkedSignal(() => [...this.checkedList()]);
  protected readonly isReady = computed(
    () => !!this.areAllMembersLoaded() && !!this.book() && !!this.labels(),
  );
  /** The button is also active if all previous tags were removed. */
  protected readonly canFinish = computed(
    () => this.pickedTags().length > 0 || this.checkedList().length > 0,
  );

  /**
   * The ids of everybody and everything tagged in the library. A filter also offers those that the person can't tag
   * themselves.
   */
  private readonly getTaggedIds = computed(() => {
    const items = (this.isMediaFilter() && this.library()) || [];
    const tags = items.flatMap(({ resourceTags }) => resourceTags);
    return (type: string) =>
      new Set(tags.flatMap(({ targetType, targetId }) => (targetType === type ? Number(targetId) : [])));
  });
  private readonly contacts = computed(() => {
    const [book = [], labels] = [this.book(), this.labels()];
    if (!labels) return [];

    const user = this.user();
    const near = findReachableMembers(book, {
      action: 'inviteToEvent',
      user,
      labels,
      club: this.club(),
      excludedIds: new Set<number>(),
      isAdministrator: this.rights().clubAdmin,
      isManagerOf: this.labelService.createManagerCheck(user),
    });
    const family = new Set([user.userAccountId, ...relativeIds(user.dependants, this.club().addressBookId)]);
    const shown = this.getTaggedIds()('USER_ACCOUNT');
    const known = new Set(near);
    const own = book.filter((contact) => {
      const { userAccountId: id } = contact;
      // People in the waiting room can't be tagged before the club accepts them.
      const isOwn = family.has(id) && !isWaiting(contact) && !isDeletedMember(contact);
      return (isOwn || shown.has(id)) && !known.has(contact);
    });
    return this.contactUtils.sortContacts([...own, ...near]);
  });
  /** The teams that the person manages, and those of their family. */
  private readonly managed = resource({
    params: () => (this.labels() ? this.user() : undefined),
    loader: ({ params }) => this.teamChooser.chooseTeam(params, 'broadcast'),
  });
  private readonly managedTeams = keepPreviousValue(this.managed.value);
  private readonly teams = computed(() => {
    const byId = labelsById((this.labels() ?? []).filter(isLive));
    const family = new Set([
      this.user().userAccountId,
      ...relativeIds(this.user().dependants, this.club().addressBookId),
    ]);
    const own = (this.book() ?? [])
      .filter(({ userAccountId }) => family.has(userAccountId))
      .flatMap(({ addressLabels }) => addressLabels.filter(isLive))
      .flatMap(({ contactLabelId }) => byId.get(contactLabelId) ?? [])
      .filter(({ displayTeam, displayRegistration }) => displayTeam || !displayRegistration);
    const shown = [...this.getTaggedIds()('CONTACT_LABEL')].flatMap((id) => byId.get(id) ?? []);
    const near = [...(this.managedTeams() ?? []), ...own, ...shown];
    // Members without a team can choose from all teams. Otherwise they could only tag themselves.
    const all = near.length || !this.managedTeams() ? near : [...byId.values()].filter(isTeam);
    return [...new Map(all.map((team) => [team.contactLabelId, team])).values()];
  });
  private readonly events = computed(() =>
    this.eventUtils.filterDraftEvents(
      (this.viewEvents() ?? []).filter(
        ({ addressBookId }) => !addressBookId || addressBookId === this.club().addressBookId,
      ),
      this.user(),
    ),
  );
  protected readonly addTeamsToContact = computed(() =>
    this.contactUtils.createTeamsAdder(this.labels() ?? [], this.club().addressBookId),
  );
  protected readonly currentMasterList = computed(() => {
    if (!this.searchTerm().trim()) return [];
    const teamsOf = this.contactUtils.createTeamsFormatter(this.labels() ?? [], this.club().addressBookId);
    const others = this.isWalkon()
      ? { teams: [], events: [] }
      : { teams: this.teams(), events: this.events() };
    return searchTags(this.searchTerm(), { people: this.contacts(), teamsOf, ...others });
  });

  protected readonly getRowKey = (_: number, row: TagSearchRow): string | number => {
    if ('heading' in row) return row.heading;
    if ('person' in row) return `person ${row.person.userAccountId}`;
    return 'team' in row ? `team ${row.team.contactLabelId}` : `event ${row.event.eventFixtureId}`;
  };

  ngOnInit(): void {
    void this.addressBook.waitForAllMembers();
    if (!this.fromVimbly()) {
      this.media.updatePage('media-tags');
    }
  }

  ngOnDestroy(): void {
    if (!this.fromVimbly()) {
      this.media.updatePage('collection-info');
    }
  }

  protected isChecked(found: TagSearchResult): boolean {
    const tag = createTag(found);
    return this.pickedTags().some((one) => isSameTarget(one, tag));
  }

  protected checkIt(found: TagSearchResult): void {
    const tag = createTag(found);
    if (this.isChecked(found)) {
      this.remove(tag);
    } else {
      this.pickedTags.update((picked) => (this.isWalkon() ? [tag] : [...picked, tag]));
    }
  }

  protected remove(tag: PickedTag): void {
    this.pickedTags.update((picked) => picked.filter((one) => !isSameTarget(one, tag)));
  }

  protected isKindPicked(targetId: number): boolean {
    return this.pickedTags().some((tag) => tag.targetType === 'Filter' && tag.targetId === targetId);
  }

  protected toggleTag(targetId: number, label: string): void {
    const tag = { label, targetType: 'Filter', targetId };
    if (this.isKindPicked(targetId)) {
      this.remove(tag);
    } else {
      this.pickedTags.update((picked) => [...picked, tag]);
    }
  }

  protected async done(): Promise<void> {
    const checkedList = this.pickedTags();
    if (this.isMediaFilter()) return this.close({ checkedList: getTagArray(checkedList) });
    if (this.fromVimbly()) return this.close({ checkedList });
    this.media.updateCheckedList(checkedList, this.newsfeedItem());
    await closeUploadPage();
  }

  protected back(): Promise<void> {
    return closeUploadPage();
  }
}

function createTag(found: TagSearchResult): PickedTag {
  if ('person' in found) return memberTag(found.person);
  return 'team' in found ? pickedTeam(found.team) : eventTag(found.event);
}
