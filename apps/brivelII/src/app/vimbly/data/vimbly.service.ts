import { inject, Injectable, Injector } from '@angular/core';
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
import { PostListService } from './post-list.service';
import type { RenderRequest } from './render-request';
import { RenderingService } from './rendering.service';
import { sectionOf } from './sections';
import { type VimblyTemplateType, VimblyTemplateTypes } from './template-types';
import { VimblyBuilderService } from './vimbly-builder.service';

/** What the graphic is about. If both are missing, it is about the club's calendar. */
export interface GraphicFor {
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

/** The types of posts, by the names that the first templates use. */
const postTypeByName: Partial<Record<string, VimblyPostType>> = {
  'Team Selection': 'teamsheet',
  Result: 'result',
  Fixtures: 'fixtures',
  Results: 'results',
};
/** The builder stores its own data under another key. */
const BACKUPS = draftStorageKeys.firstTemplates;
/**
 * How long to wait for the person's match or team, in milliseconds. A slow phone needs some seconds to load its
 * calendar.
 */
const SUGGESTION_TIMEOUT_MS = 12_000;

/** Starts new posts, with the builder or with the first templates. */
@Injectable({ providedIn: 'root' })
export class VimblyService {
  private readonly account = inject(UserAccountService);
  private readonly builder = inject(VimblyBuilderService);
  private readonly fixtures = inject(GraphicFixturesService);
  private readonly language = inject(LanguageService);
  private readonly postList = inject(PostListService);
  private readonly rendering = inject(RenderingService);
  private readonly storage = inject(KeyValueStorage);
  private readonly toasts = inject(ToastService);
  private readonly wss = inject(WebsocketService);
  private readonly modals = inject(ModalService);
  private readonly slots = inject(AREA_SLOTS);
  private readonly injector = inject(Injector);

  /** Lets the person choose what to create for an event, a team or the club's calendar, and opens it. */
  makeGraphic(about: GraphicFor = {}): Promise<void> {
    return this.chooseTemplate({ ...about, fromBrivel: true });
  }

  /**
   * Creates a post with a suggestion: the person's last match for a result, the next match for a team sheet, or their
   * team for a squad.
   */
  async startGraphic(type: VimblyPostType, clubMedia?: ClubMedia): Promise<void> {
    const isOfMatch = type === 'result' || type === 'teamsheet';
    const event = isOfMatch
      ? await withTimeout(this.fixtures.getOwnMatch(type === 'result'), SUGGESTION_TIMEOUT_MS)
      : undefined;
    const team =
      type === 'squad' ? await withTimeout(this.fixtures.getOwnTeam(), SUGGESTION_TIMEOUT_MS) : undefined;
    await this.builder.startTemplate(type, false, { event, team, clubMedia });
  }

  /** Plays a sample video. Returns true if the person wants to create their own. */
  async showPreview(sampleIndex = 0): Promise<boolean> {
    return (await this.modals.open(sampleVideo, { sampleIndex }, { cssClass: 'modal-fullscreen' })) === 'go';
  }

  /** Generates an image from a template without a post. The push "vimblyGenerate" reports the result. */
  generateImage(...order: RenderOrder): Promise<void> {
    return this.generate(...order);
  }

  generateVideo(...order: RenderOrder): Promise<void> {
    return this.generate(...order);
  }

  /** The texts and choices that the first templates have stored on the device for a club. */
  async getBackedUpFields(dravoVoucherId: number): Promise<Record<string, unknown> | undefined> {
    return (await this.loadAllBackUps())[dravoVoucherId];
  }

  async backUpLocalFields(fields: Record<string, unknown>, dravoVoucherId: number): Promise<void> {
    if (this.account.getCurrentUser().rememberUser === false) return;
    const all = { ...(await this.loadAllBackUps()), [dravoVoucherId]: fields };
    // If the storage is full, nothing is saved.
    await this.storage.set(BACKUPS, JSON.stringify(all)).catch(() => undefined);
  }

  /** Creates a graphic with a picture or video. If no template is given, the person chooses one. */
  async doChooseTemplate(template: VimblyTemplateType | undefined, clubMedia: ClubMedia): Promise<void> {
    if (template) {
      await this.builder.startTemplate(template.type, false, { clubMedia });
    } else {
      await this.chooseTemplate({ clubMedia, fromBrivel: false });
    }
  }

  /** Opens a small window beside the tapped element. */
  async feedback(event: Event): Promise<void> {
    const answer = await this.modals.open(vimblyFeedback, {}, { openedBy: event });
    if (answer === 'contact') {
      await this.slots.find(({ support }) => support)?.support?.(this.injector);
    }
  }

  private async loadAllBackUps(): Promise<Record<number, Record<string, unknown>>> {
    return JSON.parse((await this.storage.get(BACKUPS)) ?? '{}') as Record<number, Record<string, unknown>>;
  }

  private async generate(...[renderRequest, info, graphicType, , , mimeType]: RenderOrder): Promise<void> {
    const { title = '', description, eventUrl } = info ?? {};
    const kind = postTypeByName[graphicType];
    const name = kind ? this.language.text(`Vimbly.builder.title.${kind}`) : graphicType;
    const asked = Date.now();
    const { vimblyPost } = await this.wss.request('vimblyGenerate', {
      vimblyPostId: -1,
      renderRequest,
      mimeType,
      description,
      eventUrl,
      title: [name, title].filter(Boolean).join(': '),
    });
    this.rendering.trackProgress(vimblyPost, asked);
    await this.toasts.presentToast('Vimbly.first.making');
  }

  /** Opens the first version of Vimbly, in which people fill in a single template. */
  private async openFirstTemplates(event?: EventFixture): Promise<void> {
    const currentClub = this.account.clubService.getCurrentClub();
    const webColours = currentClub.sitesData?.siteColours;
    const look = { cssClass: 'modal-fullscreen' };
    if (!event) {
      await this.modals.open(calendarTemplates, { currentClub, webColours }, look);
      return;
    }

    const post = await this.builder.createPost('teamsheet', { event });
    const selectedTeam = sectionOf(post, 'Players')?.data.teamsheet ?? [];
    await this.modals.open(teamSheetTemplates, { currentClub, webColours, event, selectedTeam }, look);
  }

  private async chooseTemplate(about: {
    fromBrivel: boolean;
    event?: EventFixture;
    team?: ContactLabel;
    clubMedia?: ClubMedia;
  }): Promise<void> {
    const currentClub = this.account.clubService.getCurrentClub();
    const currentUser = this.account.getCurrentUser();
    const backups = await this.backups(currentClub.dravoVoucherId);
    const choice = await this.modals.open(
      templateChooser,
      { ...about, backups, currentClub, currentUser },
      { cssClass: 'modal-fullscreen' },
    );
    if (!choice) return;
    if (choice === 'useOld') {
      await this.openFirstTemplates(about.event);
    } else if (choice === 'restore') {
      await this.openUnsavedPost();
    } else if ('open' in choice) {
      await this.postList.open(choice.open);
    } else if (choice.event || about.team) {
      await this.builder.startTemplate(choice.type, false, { ...choice, team: about.team });
    } else {
      await this.startGraphic(choice.type, choice.clubMedia);
    }
  }

  /** Opens the unsaved post again. */
  async openUnsavedPost(): Promise<void> {
    await this.builder.startTemplate(undefined, true);
  }

  /** The type of the post that the person started on this device but never saved, if there is one. */
  async backups(dravoVoucherId: number): Promise<VimblyTemplateType[]> {
    const kept = await this.builder.findUnsavedNewPost(dravoVoucherId);
    return kept ? VimblyTemplateTypes.filter(({ type }) => type === kept.socialPost.type) : [];
  }
}
