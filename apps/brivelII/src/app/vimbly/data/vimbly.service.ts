import { inject, Injector, Service } from '@angular/core';
import { AREA_SLOTS } from '@app/area-slots';
import { KeyValueStorage } from '@app/platform/data/key-value-storage';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import { draftStorageKeys } from '@app/session/data/stored-login.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import { ModalService } from '@app/shared/modal.service';
import { withTimeout } from '@common/wait';
import type { ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import type { ClubMedia } from '@common/wire/media';
import type { VimblyPostType } from '@common/wire/vimbly';
import {
  calendarTemplates,
  sampleVideo,
  teamSheetTemplates,
  templateChooser,
  vimblyFeedback,
} from '../vimbly.screens';
import { GraphicFixturesService } from './graphic-fixtures.service';
import type { StartData } from './new-post.service';
import { PostListService } from './post-list.service';
import type { RenderRequest } from './render-request';
import { RenderingService } from './rendering.service';
import { sectionOf } from './sections';
import { type VimblyTemplateType, VimblyTemplateTypes } from './template-types';
import { VimblyBuilderService } from './vimbly-builder.service';

/** What the graphic is about. If both are missing, it is about the club's calendar. */
export interface GraphicSubject {
  event?: EventFixture;
  team?: ContactLabel;
}

/** Texts that are added when an image or video is shared. */
export interface SharingInfo {
  title: string;
  description: string;
  /** The page that the post links to. */
  eventUrl?: string;
}

type RenderOrder = [
  request: RenderRequest,
  sharingInfo: SharingInfo | undefined,
  graphicType: string,
  formatType: string,
  flag: boolean,
  mimeType: 'image/png' | 'video/mp4',
];

/** The types of posts, by the names that the first version of Vimbly uses. */
const postTypeByName: Partial<Record<string, VimblyPostType>> = {
  'Team Selection': 'teamsheet',
  Result: 'result',
  Fixtures: 'fixtures',
  Results: 'results',
};
/** The key for the data of the first version of Vimbly. The builder stores its own data under another key. */
const BACKUPS = draftStorageKeys.firstTemplates;
/** How long to wait for the user's match or team. A slow phone needs some seconds to load its calendar. */
const SUGGESTION_TIMEOUT_MS = 12_000;

/** Starts new posts, with the builder or with the first version of Vimbly. */
@Service()
export class VimblyService {
  private readonly account = inject(UserAccountService);
  private readonly builder = inject(VimblyBuilderService);
  private readonly fixtures = inject(GraphicFixturesService);
  private readonly language = inject(LanguageService);
  private readonly postList = inject(PostListService);
  private readonly rendering = inject(RenderingService);
  private readonly storage = inject(KeyValueStorage);
  private readonly toasts = inject(ToastService);
  private readonly socket = inject(WebsocketService);
  private readonly modals = inject(ModalService);
  private readonly slots = inject(AREA_SLOTS);
  private readonly injector = inject(Injector);

  /** Lets the user choose what to create for an event, a team or the club's calendar, and opens it. */
  makeGraphic(about: GraphicSubject = {}): Promise<void> {
    return this.chooseTemplate({ ...about, fromBrivel: true });
  }

  /**
   * Creates a post with a suggestion: the user's last match for a result, the next match for a team sheet, or their
   * team for a squad.
   */
  async startGraphic(type: VimblyPostType, clubMedia?: ClubMedia): Promise<void> {
    const start: StartData = { clubMedia };
    if (type === 'result' || type === 'teamsheet') {
      const isPlayed = type === 'result';
      start.event = await withTimeout(this.fixtures.getOwnMatch(isPlayed), SUGGESTION_TIMEOUT_MS);
    }
    if (type === 'squad') {
      start.team = await withTimeout(this.fixtures.getOwnTeam(), SUGGESTION_TIMEOUT_MS);
    }
    await this.builder.startTemplate(type, false, start);
  }

  /** Plays a sample video. Returns true if the user wants to create their own. */
  async showPreview(sampleIndex = 0): Promise<boolean> {
    const answer = await this.modals.open(sampleVideo, { sampleIndex }, { cssClass: 'modal-fullscreen' });
    return answer === 'go';
  }

  /** Generates an image from a template without a post. The push "vimblyGenerate" reports the result. */
  generateImage(...renderOrder: RenderOrder): Promise<void> {
    return this.generate(...renderOrder);
  }

  generateVideo(...renderOrder: RenderOrder): Promise<void> {
    return this.generate(...renderOrder);
  }

  /** The texts and choices that the first version of Vimbly has stored on the device for a club. */
  async getBackedUpFields(dravoVoucherId: number): Promise<Record<string, unknown> | undefined> {
    const backupsByClub = await this.loadAllBackUps();
    return backupsByClub[dravoVoucherId];
  }

  async backUpLocalFields(fields: Record<string, unknown>, dravoVoucherId: number): Promise<void> {
    if (this.account.getCurrentUser().rememberUser === false) return;
    const previousBackups = await this.loadAllBackUps();
    const backupsByClub = { ...previousBackups, [dravoVoucherId]: fields };
    // If the storage is full, nothing is saved.
    await this.storage.set(BACKUPS, JSON.stringify(backupsByClub)).catch(() => undefined);
  }

  /** Creates a graphic with a picture or video. If no template is given, the user chooses one. */
  async doChooseTemplate(template: VimblyTemplateType | undefined, clubMedia: ClubMedia): Promise<void> {
    if (template) {
      await this.builder.startTemplate(template.type, false, { clubMedia });
    } else {
      await this.chooseTemplate({ clubMedia, fromBrivel: false });
    }
  }

  /** Invites the user to send feedback, in a small window beside the tapped element. */
  async feedback(event: Event): Promise<void> {
    const answer = await this.modals.open(vimblyFeedback, {}, { openedBy: event });
    if (answer === 'contact') {
      const supportSlot = this.slots.find(({ support }) => support);
      await supportSlot?.support?.(this.injector);
    }
  }

  private async loadAllBackUps(): Promise<Record<number, Record<string, unknown>>> {
    const storedText = (await this.storage.get(BACKUPS)) ?? '{}';
    return JSON.parse(storedText) as Record<number, Record<string, unknown>>;
  }

  private async generate(
    renderRequest: RenderRequest,
    sharingInfo: SharingInfo | undefined,
    graphicType: string,
    _formatType: string,
    _flag: boolean,
    mimeType: 'image/png' | 'video/mp4',
  ): Promise<void> {
    const postType = postTypeByName[graphicType];
    const typeName = postType ? this.language.text(`Vimbly.builder.title.${postType}`) : graphicType;
    const requestedAt = Date.now();
    const { vimblyPost } = await this.socket.request('vimblyGenerate', {
      vimblyPostId: -1,
      renderRequest,
      mimeType,
      description: sharingInfo?.description,
      eventUrl: sharingInfo?.eventUrl,
      title: [typeName, sharingInfo?.title].filter(Boolean).join(': '),
    });
    this.rendering.trackProgress(vimblyPost, requestedAt);
    await this.toasts.presentToast('Vimbly.first.making');
  }

  /** Opens the first version of Vimbly, in which people fill in a single template. */
  private async openFirstTemplates(event?: EventFixture): Promise<void> {
    const currentClub = this.account.clubService.getCurrentClub();
    const webColours = currentClub.sitesData?.siteColours;
    const modalStyle = { cssClass: 'modal-fullscreen' };
    if (!event) {
      await this.modals.open(calendarTemplates, { currentClub, webColours }, modalStyle);
      return;
    }

    const post = await this.builder.createPost('teamsheet', { event });
    const selectedTeam = sectionOf(post, 'Players')?.data.teamsheet ?? [];
    const inputs = { currentClub, webColours, event, selectedTeam };
    await this.modals.open(teamSheetTemplates, inputs, modalStyle);
  }

  /** Lets the user choose what to create or continue, and opens it. */
  private async chooseTemplate(start: {
    fromBrivel: boolean;
    event?: EventFixture;
    team?: ContactLabel;
    clubMedia?: ClubMedia;
  }): Promise<void> {
    const currentClub = this.account.clubService.getCurrentClub();
    const currentUser = this.account.getCurrentUser();
    const backups = await this.backups(currentClub.dravoVoucherId);
    const inputs = { ...start, backups, currentClub, currentUser };
    const choice = await this.modals.open(templateChooser, inputs, { cssClass: 'modal-fullscreen' });
    if (!choice) return;

    if (choice === 'useOld') {
      await this.openFirstTemplates(start.event);
    } else if (choice === 'restore') {
      await this.openUnsavedPost();
    } else if ('open' in choice) {
      await this.postList.open(choice.open);
    } else if (choice.event || start.team) {
      await this.builder.startTemplate(choice.type, false, { ...choice, team: start.team });
    } else {
      await this.startGraphic(choice.type, choice.clubMedia);
    }
  }

  /** Opens the latest post on this device that was never saved. */
  async openUnsavedPost(): Promise<void> {
    await this.builder.startTemplate(undefined, true);
  }

  /** The type of the latest post on this device that was never saved. The list is empty if there is none. */
  async backups(dravoVoucherId: number): Promise<VimblyTemplateType[]> {
    const unsavedPost = await this.builder.findUnsavedNewPost(dravoVoucherId);
    if (!unsavedPost) return [];
    return VimblyTemplateTypes.filter(({ type }) => type === unsavedPost.socialPost.type);
  }
}
