import { CdkFixedSizeVirtualScroll, CdkVirtualForOf, CdkVirtualScrollViewport } from '@angular/cdk/scrolling';
import {
  afterNextRender,
  Component,
  computed,
  DestroyRef,
  type ElementRef,
  inject,
  input,
  signal,
  type Type,
  viewChild,
} from '@angular/core';
import { takeUntilDestroyed, toObservable, toSignal } from '@angular/core/rxjs-interop';
import { Router } from '@angular/router';
import { AREA_SLOTS } from '@app/area-slots';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ClubSwitchService } from '@app/home/data/club-switch.service';
import { GotoPageService } from '@app/home/data/goto-page.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { escapeMarkup } from '@app/platform/data/markup';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { SafariViewControllerService } from '@app/platform/data/safari-view-controller.service';
import { ToastService } from '@app/platform/data/toast.service';
import { toMediaUrl } from '@app/platform/data/urls';
import { noClub } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { noUser } from '@app/session/data/user-record';
import { RequestError } from '@app/session/data/websocket.service';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import { ClubFolderService } from '@app/shared/data/club-folder.service';
import { rowHeight } from '@app/shared/data/row-height';
import { UserAttributesService } from '@app/shared/data/user-attributes.service';
import { DndDirective } from '@app/shared/directives/dnd.directive';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService } from '@app/shared/modal.service';
import { imagePreview, uploadPanel, uploadPanelLook, videoPlayer } from '@app/shared/shared.screens';
import { Task } from '@app/shared/task';
import { Environment } from '@common/environment';
import { isFolderOpenTo, memberLabelIds } from '@common/folders';
import { labelsById, managerLabelIds } from '@common/members';
import type { CustomPractice, SessionEntity, SessionFolder } from '@common/wire/club-folders';
import { IonNav } from '@ionic/angular/ion-nav';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { filter, of, switchMap } from 'rxjs';
import { AddFilePopoverComponent } from '../components/add-file-popover.component';
import { FileMenuPopoverComponent } from '../components/file-menu-popover.component';
import { FolderEntryComponent } from '../components/folder-entry.component';
import { InviteHolderPopComponent } from '../components/invite-holder-pop.component';
import { LockedTeamsListComponent } from '../components/locked-teams-list.component';
import { SortPopoverComponent } from '../components/sort-popover.component';
import { type FileMenuAction, FolderEditingService } from '../data/folder-editing.service';
import {
  columnCount,
  type FolderItem,
  isFolderEmpty,
  sortFolders,
  type SortKey,
  splitIntoRows,
  teamsWithAccess,
} from '../data/folder-view';
import { fileKey, type FolderFile, FolderService, isDocument, isFolder } from '../data/folder.service';

/** The standard name that the server gives to a club's top folder. */
const DEFAULT_TOP_FOLDER_NAME = 'club home';
const aboutBrivelPage = { appPath: '/app/features' };
/** The club's top folder has a back button on phones, and also if the page is narrower than this. In pixels. */
const NARROW_PAGE_PX = 706;

/** The keys of the texts that name one or two teams with access to a folder. With more teams, it is "more". */
const KEYS_BY_TEAM_COUNT: Record<number, string> = { 1: 'one', 2: 'two' };

interface OpenPopover {
  kind: 'sort' | 'locks' | 'invite' | 'add' | 'menu';
  event: Event;
  /** The entry to which an open menu belongs. */
  item?: FolderItem;
}

/** Shows a folder of the club's documents. */
@Component({
  selector: 'app-club-folders',
  imports: [
    ionic,
    AddFilePopoverComponent,
    CdkFixedSizeVirtualScroll,
    CdkVirtualForOf,
    CdkVirtualScrollViewport,
    DndDirective,
    FileMenuPopoverComponent,
    FolderEntryComponent,
    InviteHolderPopComponent,
    LockedTeamsListComponent,
    SortPopoverComponent,
    StandardHeaderComponent,
    TranslatePipe,
  ],
  templateUrl: './club-folders.page.html',
  styleUrl: './club-folders.page.css',
})
export class ClubFoldersComponent extends ModalScreen<FolderFile> {
  private readonly rights = inject(RightsService).rights;
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly browser = inject(SafariViewControllerService);
  private readonly clubFolders = inject(ClubFolderService);
  private readonly clubSwitch = inject(ClubSwitchService);
  private readonly editing = inject(FolderEditingService);
  private readonly folders = inject(FolderService);
  private readonly language = inject(LanguageService);
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly pageOpener = inject(GotoPageService);
  private readonly router = inject(Router);
  private readonly slots = inject(AREA_SLOTS);
  private readonly stack = inject(IonNav, { optional: true });
  private readonly toasts = inject(ToastService);

  /** Whether the page is open in a modal to choose a file. */
  readonly inModal = input(false);
  /** The id of the folder, or 0 for the club's top folder. */
  readonly folderId = input(0);

  protected readonly currentUser = toSignal(this.account.currentUser, { initialValue: noUser });
  private readonly club = toSignal(this.account.clubService.currentClub, { initialValue: noClub });
  protected readonly isAdmin = computed(() => this.rights().clubAdmin);
  private readonly labels = toSignal(inject(ContactLabelService).allContactLabels);
  protected readonly isMobile = toSignal(inject(ResolutionService).isMobileResolutionObs, {
    requireSync: true,
  });

  /** The ids of the person's teams and groups, or undefined until they are loaded. */
  private readonly userContactLabelIds = computed(() => {
    const { addressLabels } = this.currentUser();
    const labels = this.labels();
    return addressLabels && labels && memberLabelIds(addressLabels, labelsById(labels));
  });
  protected readonly isManager = computed(() => managerLabelIds(this.currentUser().addressLabels).size > 0);

  /** Undefined while the folder is loading, or if the person may not see it. */
  protected readonly currentFolder = signal<SessionFolder | undefined>(undefined);
  private readonly currentFolderId = computed(() => this.currentFolder()?.sessionFolderId ?? this.folderId());
  protected readonly clubFolder = computed(() => !this.folderId());
  protected readonly isBonusFolder = computed(() => this.clubFolders.checkIfBonus(this.currentFolderId()));
  /** True once the server has answered, even if it has refused the request. */
  protected readonly hasServerAnswer = signal(false);

  private readonly attributes = toSignal(inject(UserAttributesService).hasAttribute('freeFolderAccess'));
  protected readonly freeFolderInfo = computed(() => {
    const attributes = this.attributes() || [];
    const { dravoVoucherId } = this.club();
    const freeFolderCode = attributes.find((attribute) => attribute.dravoVoucherId === dravoVoucherId)?.value;
    if (!freeFolderCode || !this.clubFolder()) return undefined;
    return this.clubFolders.getFreeFolderInfo(freeFolderCode);
  });

  private readonly contents = toSignal(
    toObservable(this.currentFolderId).pipe(
      switchMap((id) => (id ? this.folders.contents(id) : of(undefined))),
    ),
  );
  /** The content of the folder, or undefined while it is loading. */
  protected readonly folderDisplay = computed(() => {
    const contents = this.contents();
    const pack = this.freeFolderInfo();
    if (!contents || !pack) return contents;
    const freeFolder = createFreeFolder(this.language.text(pack.folderTitle), pack.sessionFolderId);
    return { ...contents, folders: [...contents.folders, freeFolder] };
  });
  protected readonly folderEmpty = computed(() => {
    const contents = this.folderDisplay();
    return !!contents && isFolderEmpty(contents);
  });
  protected readonly hasFiles = computed(() => {
    const { sessions = [], media = [] } = this.folderDisplay() ?? {};
    return sessions.length + media.length > 0;
  });

  protected readonly sortedBy = signal<SortKey | undefined>(undefined);
  protected readonly viewType = signal(this.clubFolders.getDisplayType());
  private readonly contentElement = viewChild.required<ElementRef<HTMLElement>>('column');
  /** The size of the list in pixels. */
  private readonly width = signal(0);
  protected readonly height = signal(0);
  protected readonly columns = computed(() => columnCount(this.width()));
  private readonly items = computed(() => {
    const { folders = [], sessions = [], media = [] } = this.folderDisplay() ?? {};
    const files = this.folders.sortDates<FolderFile>([...sessions, ...media.map(withThumbnailUrl)]);
    const namedFiles = this.clubFolder() ? files : files.map(withoutExtension);
    return sortFolders(folders, namedFiles, this.sortedBy());
  });
  protected readonly viewData = computed(() =>
    this.viewType() === 'GRIDVIEW'
      ? splitIntoRows(this.items(), this.columns())
      : this.items().map((item) => [item]),
  );

  protected readonly rowHeight = computed(() =>
    // The first number is the height of an entry or tile, the second one what surrounds it, in pixels.
    this.viewType() === 'LISTVIEW' ? rowHeight(29, 44) : rowHeight(144, 44),
  );

  /** The teams that may open this folder, if it is locked. */
  protected readonly lockedTo = computed(() => {
    const folder = this.currentFolder();
    return folder?.contactLabelIds.length ? teamsWithAccess(folder, this.labels() ?? []) : undefined;
  });
  protected readonly lockedSentence = computed(() => {
    const teamNames = this.lockedTo()?.map(({ name }) => name) ?? [];
    const [first, second] = teamNames;
    if (!first) return '';

    const key = KEYS_BY_TEAM_COUNT[teamNames.length] ?? 'more';
    return this.language.text(`clubFolders.lockedTo.${key}`, { first, second });
  });

  protected readonly title = computed(() => {
    const { folderName } = this.currentFolder() ?? {};
    const hasOwnName = !!folderName && folderName !== DEFAULT_TOP_FOLDER_NAME;
    return hasOwnName ? escapeMarkup(folderName) : this.language.text('clubFolders.title');
  });
  protected readonly hasBackButton = computed(() => {
    const isSubfolder = !this.clubFolder();
    if (isSubfolder) return true;

    const isNarrow = this.isMobile() || this.width() < NARROW_PAGE_PX;
    return isNarrow && !this.inModal();
  });

  protected readonly popover = signal<OpenPopover | undefined>(undefined);
  protected readonly invitePanels = signal<readonly Type<unknown>[]>([]);

  /**
   * Whether the person can add files and folders. Only administrators can, but not in free folders from Brivel and not
   * in the modal to choose a file.
   */
  protected readonly canAdd = computed(
    () => this.isAdmin() && !this.inModal() && !this.isBonusFolder() && !!this.folderDisplay(),
  );

  protected readonly search = new Task(async () => {
    const folderId = this.folderId();
    const [reply, refusal] = await Promise.all([
      this.folders.findFolder(folderId),
      this.loadContents(folderId),
    ]);
    this.currentFolder.set(reply.folder);
    // If the folder is locked, show who may open it instead of an error.
    const isUnlocked = reply.folder?.contactLabelIds.length === 0;
    if (refusal && isUnlocked) throw refusal;

    this.hasServerAnswer.set(true);
    if (reply.expectedDravoVoucherId) {
      await this.offerClubSwitch(reply.expectedDravoVoucherId);
    }
  });

  /** Loads the content of a folder. Returns the error if the server refuses this, for example for a locked folder. */
  private async loadContents(folderId: number): Promise<RequestError | undefined> {
    try {
      await this.folders.getFoldersGetFresh(folderId);
      return undefined;
    } catch (error) {
      if (error instanceof RequestError && error.reason === 'refused') return error;
      throw error;
    }
  }

  constructor() {
    super();
    this.clubFolders.canUpdate
      .pipe(
        filter((id) => id > 0 && id === this.currentFolderId()),
        takeUntilDestroyed(),
      )
      .subscribe(() => void this.search.runLatest());

    const observer = new ResizeObserver(([entry]) => {
      const { width, height } = entry?.contentRect ?? { width: 0, height: 0 };
      // A page below another one has no size. When it gets its size back, it is visible again, so update its content.
      if (width && !this.width()) {
        this.refreshFolder();
      }
      this.width.set(width);
      this.height.set(height);
    });
    afterNextRender(() => observer.observe(this.contentElement().nativeElement));
    inject(DestroyRef).onDestroy(() => observer.disconnect());
  }

  protected readonly acceptedFileTypes = 'image/*,video/*,application/pdf,.doc,.docx,.xls,.xlsx,.csv';
  protected readonly byIndex = (index: number) => index;
  protected readonly trackingIdOf = (item: FolderItem) =>
    isFolder(item) ? item.sessionFolderId : JSON.stringify(fileKey(item));

  protected canAccess(item: FolderItem): boolean {
    if (!isFolder(item)) return true;

    const ownTeamIds = this.userContactLabelIds();
    return !ownTeamIds || isFolderOpenTo(item, ownTeamIds);
  }

  protected packOf(item: FolderItem) {
    const pack = this.freeFolderInfo();
    return isFolder(item) && item.sessionFolderId === pack?.sessionFolderId ? pack : undefined;
  }

  protected async open(item: FolderItem): Promise<void> {
    if (isFolder(item)) {
      await this.openFolder(item);
    } else if (this.inModal()) {
      await this.close(item);
    } else if (isDocument(item)) {
      await this.openViewer(item);
    } else {
      await this.openMedia(item);
    }
  }

  private async openFolder({ sessionFolderId }: SessionFolder): Promise<void> {
    if (this.inModal()) {
      await this.stack?.push(ClubFoldersComponent, { inModal: true, folderId: sessionFolderId });
    } else {
      await this.navigation.navigateForward(`/app/club/documents/${sessionFolderId}`);
    }
  }

  protected learnMore(): Promise<void> {
    return this.pageOpener.open(aboutBrivelPage);
  }

  protected async invite(event: Event): Promise<void> {
    const panels = await Promise.all(this.slots.flatMap(({ home }) => home?.invite?.() ?? []));
    this.invitePanels.set(panels);
    this.popover.set({ kind: 'invite', event });
  }

  protected changeView(): void {
    this.viewType.update((type) => (type === 'LISTVIEW' ? 'GRIDVIEW' : 'LISTVIEW'));
    this.clubFolders.setDisplayType(this.viewType());
  }

  protected sortBy(key: SortKey): void {
    this.sortedBy.set(key);
    this.popover.set(undefined);
  }

  protected kindOf(item: FolderItem): 'folder' | 'file' | 'media' {
    if (isFolder(item)) return 'folder';
    return isDocument(item) ? 'file' : 'media';
  }

  protected async createFolder(): Promise<void> {
    this.popover.set(undefined);
    const folder = this.currentFolder();
    if (!folder) return;
    await this.editing.createFolder(folder);
    // Load the content of this folder again, because somebody else may have changed it in the meantime.
    void this.search.runLatest();
  }

  /** Adds files from a file input or from the desktop. They are uploaded in the background. */
  protected fileSelected(picked: Event | FileList): void {
    this.popover.set(undefined);
    const folder = this.currentFolder();
    if (!folder || !this.canAdd()) return;

    const { sessionFolderId } = folder;
    const newFiles = this.folders.fileSelected(sessionFolderId, picked);
    if (!newFiles.length) return;

    void this.folders.upload(sessionFolderId).then(() => this.search.runLatest());
    void this.showUploads.run(sessionFolderId);
  }

  /** Shows a panel with all files that are being uploaded to this folder. */
  private readonly showUploads = new Task((sessionFolderId: number) =>
    this.modals.open(uploadPanel, { sessionFolderId }, uploadPanelLook),
  );

  protected async runMenuAction(action: FileMenuAction, item?: FolderItem): Promise<void> {
    this.popover.set(undefined);
    const folder = this.currentFolder();
    const contents = this.contents();
    if (!item || !folder || !contents) return;

    await this.editing.runMenuAction(action, item, folder, contents);
    // Load the content of this folder again, because somebody else may have changed it in the meantime.
    if (action !== 'share') {
      void this.search.runLatest();
    }
  }

  private refreshFolder(): void {
    this.viewType.set(this.clubFolders.getDisplayType());
    if (!this.hasServerAnswer()) {
      const loadedFolder = this.folders.findLoadedFolder(this.folderId());
      this.currentFolder.set(loadedFolder);
    }
    void this.search.run();
  }

  private async openViewer({ pdfUrl, resourceLocation, title }: SessionEntity): Promise<void> {
    const path = pdfUrl || resourceLocation;
    if (path) {
      await this.browser.openUrl(`${Environment.clubFiles}/${path}`, title);
    } else {
      await this.alerts.showMessage(undefined, 'clubFolders.cannotEnlarge', 'Ok', { backdropDismiss: false });
    }
  }

  private async openMedia({ mimeType, externalFilePath, imageSource, title }: CustomPractice): Promise<void> {
    const source = `${Environment.mediaStorage}/${externalFilePath}`;
    if (mimeType.startsWith('video')) {
      await this.modals.open(videoPlayer, { source, poster: imageSource, title });
    } else {
      await this.modals.open(imagePreview, { imageSource: source, description: title });
    }
  }

  /** Offers to switch to the club to which the folder belongs. If the person doesn't do this, home opens. */
  private async offerClubSwitch(dravoVoucherId: number): Promise<void> {
    const clubs = this.account.clubService.getClubs();
    const clubOfFolder = clubs.find((club) => club.dravoVoucherId === dravoVoucherId);
    if (!clubOfFolder) {
      void this.toasts.presentToast('clubFolders.otherClub');
      await this.navigation.navigateRoot('/app/dashboard');
      return;
    }

    const isConfirmed = await this.alerts.confirm(
      'clubFolders.otherClub',
      'clubFolders.changeClub',
      'clubFolders.change',
    );
    if (isConfirmed) {
      await this.clubSwitch.switchTo(clubOfFolder, { path: this.router.url });
    } else {
      await this.navigation.navigateRoot('/app/dashboard');
    }
  }
}

/** Creates the record of a free folder from Brivel, to show it among the club's own folders. */
function createFreeFolder(folderName: string, sessionFolderId: number): SessionFolder {
  return {
    sessionFolderId,
    parentSessionFolderId: 0,
    folderName,
    contactLabelIds: [],
    isEncrypted: false,
    authorId: 0,
    description: '',
    icon: '',
    live: false,
    boughtCount: -1,
    pricingTier: -1,
    receivedFrom: null,
    sharedFolder: false,
    shareSubFolders: false,
    sharedUsers: [],
    subFolders: [],
  };
}

function withThumbnailUrl(media: CustomPractice): CustomPractice {
  const hasFile = !!media.externalFilePath;
  return { ...media, imageSource: hasFile ? toMediaUrl(media.imageSource) : '' };
}

const withoutExtension = <File extends FolderFile>(file: File): File => ({
  ...file,
  title: file.title.replace('.mp4', ''),
});
