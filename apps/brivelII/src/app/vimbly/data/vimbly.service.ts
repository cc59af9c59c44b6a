import { inject, Injectable, Injector } from '@angular/core';
import { AREA_SLOTS } from '@app/area-slots';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ModalService } from '@app/shared/modal.service';
import type { ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import type { ClubMedia } from '@common/wire/media';
import { templateChooser, vimblyFeedback } from '../vimbly.screens';
import { PostListService } from './post-list.service';
import { type VimblyTemplateType, VimblyTemplateTypes } from './template-types';
import { VimblyBuilderService } from './vimbly-builder.service';

/** Nothing stands for the club's calendar. */
export interface GraphicFor {
  event?: EventFixture;
  team?: ContactLabel;
}

/** Goes with what is made when it is shared. */
export interface SharingInfo {
  title: string;
  description: string;
  /** The page to which it leads. */
  eventUrl?: string;
}

/** What the screens for posts share. */
@Injectable({ providedIn: 'root' })
export class VimblyService {
  private readonly account = inject(UserAccountService);
  private readonly builder = inject(VimblyBuilderService);
  private readonly list = inject(PostListService);
  private readonly modals = inject(ModalService);
  private readonly slots = inject(AREA_SLOTS);
  private readonly injector = inject(Injector);

  /** Asks what to make for an event or a team, or else of the club's calendar, and goes on with that. */
  makeGraphic(about: GraphicFor = {}): Promise<void> {
    return this.choose({ ...about, fromBrivel: true });
  }

  /** Makes a graphic of a medium: of the kind that is given, or else of the one that the person chooses. */
  async doChooseTemplate(template: VimblyTemplateType | undefined, clubMedia: ClubMedia): Promise<void> {
    if (template) await this.builder.startTemplate(template.type, false, { clubMedia });
    else await this.choose({ clubMedia, fromBrivel: false });
  }

  /** Beside what was tapped. */
  async feedback(event: Event): Promise<void> {
    const answer = await this.modals.open(vimblyFeedback, {}, { at: event });
    if (answer === 'contact') await this.slots.find(({ support }) => support)?.support?.(this.injector);
  }

  private async choose(about: {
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
    if (!choice || choice === 'useOld') return;
    if (choice === 'restore') await this.builder.startTemplate(undefined, true);
    else if ('open' in choice) await this.list.open(choice.open);
    else await this.builder.startTemplate(choice.type, false, { ...choice, team: about.team });
  }

  /** The kind of what the person began on this device and never saved. */
  private async backups(dravoVoucherId: number): Promise<VimblyTemplateType[]> {
    const { socialPost } = (await this.builder.getBackedUpFields(dravoVoucherId)) ?? {};
    const isOwn = socialPost?.userAccountId === this.account.getCurrentUser().userAccountId;
    return isOwn ? VimblyTemplateTypes.filter(({ type }) => type === socialPost?.type) : [];
  }
}
