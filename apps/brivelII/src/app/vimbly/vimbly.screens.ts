import type { Type } from '@angular/core';
import type { ModalLoader } from '@app/shared/modal.service';
import type { ClubRole, Contact, ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import type { ClubMedia, ResourceTag } from '@common/wire/media';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import type {
  EventInfoModifications,
  VimblyEventEntry,
  VimblyFixture,
  VimblyFormat,
  VimblyMediaBase,
  VimblyMediaSettings,
  VimblyPlayersData,
  VimblyPost,
  VimblyPostType,
  VimblySectionType,
  VimblyTeamsheetPerson,
} from '@common/wire/vimbly';
import type { DesignColours } from './data/first-templates';
import type { EditableFixture } from './data/fixture-form';
import type { ChosenFixtures } from './data/fixtures-list';
import type { MediaChoice, MediaToolsResult } from './data/media-item';
import type { Motion } from './data/motion';
import type { AddedPlayers, InvitedMember } from './data/player-search';
import type { PostChoice } from './data/post-list.service';
import type { PickedTag } from './data/resource-tags';
import type { PostUpdater } from './data/sections';
import type { DesignPerson, OrganisedTeamsheet, PlayerResult } from './data/teamsheet-names';
import type { VimblyTemplateType } from './data/template-types';
import type { SharingInfo } from './data/vimbly.service';

/** Lists the current uploads to the club's media library. */
export const pendingUploads: ModalLoader<object, void> = () =>
  import('./pages/pending-uploads.page').then((m) => m.PendingUploadsComponent);

/** The builder for posts. Use `VimblyBuilderService` to open it. */
export const vimblyBuilder: ModalLoader<
  { socialPostUpdater: PostUpdater; currentClub: ClubRecord },
  { vimblyPost: VimblyPost }
> = () => import('./pages/vimbly-builder.page').then((m) => m.VimblyBuilderPage);

/** Shows and shares a generated image or video. Use `VimblyBuilderService` to open a post. */
export const vimblyPreview: ModalLoader<
  {
    vimblyPost?: VimblyPost;
    videoData?: string | Blob;
    imageData?: string | Blob;
    clubMedia?: ClubMedia;
    sharingInfo?: SharingInfo;
    type?: string;
    formatType?: string;
  },
  'edit'
> = () => import('./pages/vimbly-preview.page').then((m) => m.VimblyPreviewPage);

/** Explains the gallery that all clubs share, and lets the user join it. */
export const explainJoinGallery: ModalLoader<object, 'yes'> = () =>
  import('./pages/explain-join-gallery.page').then((m) => m.ExplainJoinGalleryComponent);

/** The components of the builder's sections. Each extends `VimblySectionScreen`. */
export const sectionScreens: Partial<Record<VimblySectionType, () => Promise<Type<unknown>>>> = {
  EventInfo: () => import('./components/event-info.component').then((m) => m.EventInfoComponent),
  Events: () => import('./components/vimbly-events.component').then((m) => m.VimblyEventsComponent),
  Players: () => import('./components/teamsheet-players.component').then((m) => m.TeamsheetPlayersComponent),
  Profile: () => import('./components/player-selection.component').then((m) => m.PlayerSelectionComponent),
  Media: () =>
    import('./components/vimbly-media-section.component').then((m) => m.VimblyMediaSectionComponent),
  Branding: () => import('./components/vimbly-branding.component').then((m) => m.VimblyBrandingComponent),
  Layout: () => import('./components/vimbly-layout.component').then((m) => m.VimblyLayoutComponent),
  Sponsors: () => import('./components/vimbly-sponsors.component').then((m) => m.VimblySponsorsComponent),
  VideoTitle: () =>
    import('./components/vimbly-video-title.component').then((m) => m.VimblyVideoTitleComponent),
  Captions: () => import('./components/vimbly-captions.component').then((m) => m.VimblyCaptionsComponent),
};

/** What the user has chosen to create or continue. "restore" stands for the unsaved post on this device. */
export type TemplateChoice =
  | { type: VimblyPostType; clubMedia?: ClubMedia; event?: EventFixture; eventInCalendar?: EventFixture }
  | { open: VimblyPost }
  | 'restore'
  | 'useOld';

/** Lets the user choose what to create. Use `VimblyService` to open it. */
export const templateChooser: ModalLoader<
  {
    /** Also offers existing drafts, the media library and the first version of Vimbly. */
    fromBrivel: boolean;
    event?: EventFixture;
    team?: ContactLabel;
    backups?: readonly VimblyTemplateType[];
    clubMedia?: ClubMedia;
    currentUser: CurrentUser;
    currentClub: ClubRecord;
  },
  TemplateChoice
> = () => import('./pages/template-chooser.page').then((m) => m.VimblyTemplateChooserPage);

/** Plays a sample video. */
export const sampleVideo: ModalLoader<{ sampleIndex?: number }, 'go'> = () =>
  import('./pages/sample-video.page').then((m) => m.VimblySampleVideoComponent);

/** The first version of Vimbly: an image or video of the club's matches between two dates. */
export const calendarTemplates: ModalLoader<
  { currentClub: ClubRecord; webColours?: DesignColours },
  void
> = () => import('./pages/calendar-templates.page').then((m) => m.VimblyCalendarTemplatesPage);

/** The first version of Vimbly: an image or video of a single match. */
export const teamSheetTemplates: ModalLoader<
  {
    currentClub: ClubRecord;
    event: EventFixture;
    selectedTeam?: readonly VimblyTeamsheetPerson[];
    webColours?: DesignColours;
  },
  void
> = () => import('./pages/teamsheet-templates.page').then((m) => m.VimblyTeamSheetTemplatesPage);

/** The menu of a post in a list. */
export const postOptions: ModalLoader<{ choices: readonly PostChoice[] }, PostChoice> = () =>
  import('./pages/post-options.page').then((m) => m.PostOptionsMenuComponent);

/** Invites people to send feedback. Use `VimblyService` to open it. */
export const vimblyFeedback: ModalLoader<object, 'contact'> = () =>
  import('./pages/vimbly-feedback.page').then((m) => m.VimblyFeedbackComponent);
/** Creates one post from many photos and videos. */
export const mediaUpload: ModalLoader<object, void> = () =>
  import('./pages/media-publish-footer.page').then((m) => m.MediaPublishFooterComponent);

/** Selects members, teams and events as tags. */
export const tagPicker: ModalLoader<
  { checkedList: readonly PickedTag[]; fromVimbly: boolean; isMediaFilter?: boolean; isWalkon?: boolean },
  { checkedList: PickedTag[] }
> = () => import('./pages/media-tag-picker.page').then((m) => m.MediaTagPickerComponent);

/** The menu of the picture or video on a post. */
export const changeMediaMenu: ModalLoader<
  { showEdit: boolean },
  'edit' | 'remove' | 'upload' | 'mediaLibrary'
> = () => import('./pages/change-media-menu.page').then((m) => m.ChangeMediaMenuComponent);
/** Lets the user choose an item of the media library. With `editMode`, items can also be edited and deleted. */
export const clubMediaPicker: ModalLoader<
  { editMode: boolean; selectedMedia?: ClubMedia; resourceTags?: readonly ResourceTag[] },
  ClubMedia
> = () => import('./pages/club-media-picker.page').then((m) => m.ClubMediaPickerComponent);

/** Uploads a file, or edits an item of the library. Use `EditMediaService` to open it for an item. */
export const mediaTools: ModalLoader<
  { file?: File; media?: ClubMedia; fromMediaPanel?: boolean; removeBg?: boolean; fromWalkOn?: boolean },
  MediaToolsResult
> = () => import('./pages/media-tools.page').then((m) => m.MediaToolsPage);

export const mediaMenu: ModalLoader<
  { choices: readonly MediaChoice[]; disabled?: readonly MediaChoice[] },
  MediaChoice
> = () => import('./components/media-menu.component').then((m) => m.MediaMenuComponent);

/** Lists who and what an item shows. */
export const shownTags: ModalLoader<{ tags: readonly ResourceTag[] }, void> = () =>
  import('./components/shown-tags.component').then((m) => m.ShownTagsComponent);

/** Moves and scales a picture in its frame. Use `EditMediaService` to open it. */
export const alignMedia: ModalLoader<
  { clubMedia: ClubMedia; mediaSettings: VimblyMediaSettings; base?: VimblyMediaBase },
  { updated: VimblyMediaSettings }
> = () => import('./pages/align-media.page').then((m) => m.AlignMediaComponent);

/**
 * Hides parts of an item by painting over them. Returns the address of the mask, or "delete" if the mask was removed.
 */
export const editMask: ModalLoader<
  {
    clubMediaUrl: string;
    mask?: string;
    mimeType: string;
    socialPost: VimblyPost;
    currentClub: ClubRecord;
  },
  string
> = () => import('./pages/edit-mask.page').then((m) => m.ClubMediaEditMaskComponent);

/** Films a player who walks into the picture. Use `VimblyBuilderService` to open it. */
export const walkOnRecorder: ModalLoader<object, { clubMedia: ClubMedia }> = () =>
  import('./pages/walk-on-recorder.page').then((m) => m.WalkOnRecorderComponent);

export const walkOnInstructions: ModalLoader<{ motion: Motion }, void> = () =>
  import('./pages/walk-on-instructions.page').then((m) => m.WalkOnInstructionsComponent);

/** Explains the walk-on camera. */
export const explainTools: ModalLoader<object, 'walkOn'> = () =>
  import('./pages/explain-tools.page').then((m) => m.ExplainVimblyToolsComponent);

/**
 * Lets the user choose one of the club's matches. If Vimbly runs as an app of its own, they can also create a match.
 */
export const selectEvent: ModalLoader<
  { clubEvents: readonly VimblyFixture[]; pastEvents?: boolean },
  { eventFixture: EventFixture } | { create: true }
> = () => import('./pages/select-event.page').then((m) => m.VimblySelectEventComponent);

/** Changes a match on a graphic. Without `modify`, it creates a new match in the calendar. */
export const fixtureForm: ModalLoader<
  {
    eventFixture: EditableFixture;
    currentUser: CurrentUser;
    contactLabel?: ContactLabel;
    modify?: boolean;
    currentClub: ClubRecord;
  },
  { modifications?: EventInfoModifications; eventFixture?: EventFixture }
> = () => import('./pages/fixture-form.page').then((m) => m.VimblyAddEditEventComponent);

/** Selects and sorts the matches for a post. */
export const fixturesPicker: ModalLoader<
  {
    type: 'fixtures' | 'results';
    format?: VimblyFormat;
    startDate?: string;
    endDate?: string;
    eventsList?: readonly VimblyEventEntry[];
    currentClub?: ClubRecord;
  },
  ChosenFixtures
> = () => import('./pages/fixtures-picker.page').then((m) => m.VimblyFixturesPickerPage);

export const sortByMenu: ModalLoader<object, 'date' | 'name'> = () =>
  import('./pages/sort-by-menu.page').then((m) => m.SortByMenuComponent);

/** Chooses members of the club by team or name, for a team sheet, an event or a team. */
export const addPlayers: ModalLoader<
  {
    currentUser: CurrentUser;
    eventFixture?: EventFixture;
    eventUsers?: readonly InvitedMember[];
    selected?: readonly VimblyTeamsheetPerson[];
    excludedContacts?: readonly number[];
    single?: boolean;
    fromTeamsheet?: boolean;
    addingToTeam?: ContactLabel;
    startWithSearch?: boolean;
    showTeams?: boolean;
    ignorePublication?: boolean;
  },
  AddedPlayers
> = () => import('./pages/add-players.page').then((m) => m.AddPlayersPage);

/** Sorts the people on a post, and edits their numbers and positions. */
export const organiseTeamsheet: ModalLoader<
  {
    teamsheet?: readonly VimblyTeamsheetPerson[];
    subStaff?: readonly VimblyTeamsheetPerson[];
    staffHeading?: string;
    template?: string;
    sectionData?: VimblyPlayersData;
    socialPost?: VimblyPost;
  },
  OrganisedTeamsheet
> = () => import('./pages/organise-teamsheet.page').then((m) => m.OrganiseTeamsheetComponent);

/** The form for a player. It creates a new member of the club, or with `modify`, edits a person on a design. */
export const createPlayer: ModalLoader<
  {
    modify?: boolean;
    new?: boolean;
    forProfile?: boolean;
    /** The new member can also be a guardian or a manager. */
    newMember?: boolean;
    person?: DesignPerson;
    /** The type of the post, or "websiteSquad" for the squad on the club's website. */
    template?: string;
    sectionData?: VimblyPlayersData;
    socialPost?: VimblyPost;
    contactLabel?: ContactLabel;
    teamsList?: readonly ContactLabel[];
  },
  PlayerResult
> = () => import('./pages/create-player.page').then((m) => m.VimblyCreatePlayerPage);

/** Adds people from the phone's contacts to the club. */
export const importPlayers: ModalLoader<
  { contactLabel?: ContactLabel; teamsList?: readonly ContactLabel[] },
  { imported: Contact[] }
> = () => import('./pages/import-players.page').then((m) => m.PlayerDeviceContactsComponent);

export const teamList: ModalLoader<
  { teamsList: readonly ContactLabel[] },
  { pickedTeam: ContactLabel }
> = () => import('./pages/team-list.page').then((m) => m.TeamListDropdownComponent);

export const chooseRole: ModalLoader<{ roles: readonly ClubRole[]; current?: ClubRole }, ClubRole> = () =>
  import('./pages/choose-role.page').then((m) => m.ChooseRoleComponent);
