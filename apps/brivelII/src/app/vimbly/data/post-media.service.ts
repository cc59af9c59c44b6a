import { inject, Injectable } from '@angular/core';
import { ClubMediaService } from '@app/shared/data/media/club-media.service';
import { ModalService } from '@app/shared/modal.service';
import { playerPictureSize } from '@common/posts/templates';
import type { ClubMedia } from '@common/wire/media';
import type { ClubRecord } from '@common/wire/session';
import type { VimblyMediaBase, VimblyMediaSettings, VimblyPost } from '@common/wire/vimbly';
import { changeMediaMenu, clubMediaPicker, editMask, mediaTools } from '../vimbly.screens';
import { EditMediaService } from './edit-media.service';
import { templateOf } from './rendering.service';
import { getTagArray, type PickedTag } from './resource-tags';
import { VimblyPlayerVisService } from './vimbly-player-vis.service';

const look = { cssClass: 'mediaModal', backdropDismiss: false };

/** What a person does with the picture or film of a post. All answer with nothing when the person turns back. */
@Injectable({ providedIn: 'root' })
export class PostMediaService {
  private readonly modals = inject(ModalService);
  private readonly clubMedia = inject(ClubMediaService);
  private readonly editing = inject(EditMediaService);
  private readonly player = inject(VimblyPlayerVisService);

  /** Beside what was tapped. */
  changeMedia(event: Event): Promise<'edit' | 'remove' | 'upload' | 'mediaLibrary' | undefined> {
    return this.modals.open(changeMediaMenu, { showEdit: false }, { at: event });
  }

  /** Begins with what shows a member, if one is given. */
  pickMedia(shown?: Pick<PickedTag, 'userAccountId' | 'firstName' | 'lastName'>) {
    const resourceTags = shown?.userAccountId ? getTagArray([shown]) : undefined;
    return this.player.whileHidden(() =>
      this.modals.open(clubMediaPicker, { editMode: false, resourceTags }, look),
    );
  }

  /** Brings a file into the library, or changes an item of it. */
  async addMedia(what: {
    file?: File;
    media?: ClubMedia;
    removeBg?: boolean;
  }): Promise<ClubMedia | undefined> {
    if (what.file ? !this.editing.mayAdd(what.file) : !what.media) return undefined;
    const inputs = { ...what, fromMediaPanel: true };
    const result = await this.player.whileHidden(() => this.modals.open(mediaTools, inputs, look));
    return result && 'clubMediaId' in result ? result : undefined;
  }

  /** The address of a picture of what is painted over, or "delete". */
  editMask(
    item: ClubMedia,
    mask: string | undefined,
    socialPost: VimblyPost,
    currentClub: ClubRecord,
  ): Promise<string | undefined> {
    const clubMediaUrl = this.clubMedia.isSafariSwapper(true, item);
    const inputs = { clubMediaUrl, mask, mimeType: item.mimeType, socialPost, currentClub };
    return this.player.whileHidden(() => this.modals.open(editMask, inputs, look));
  }

  /** In the frame that the post has for a player, unless its section knows another one. */
  alignMedia(
    item: ClubMedia,
    settings: VimblyMediaSettings,
    post?: VimblyPost,
    base: VimblyMediaBase | undefined = post && playerPictureSize(templateOf(post)),
  ): Promise<VimblyMediaSettings | undefined> {
    return this.player.whileHidden(() => this.editing.alignMedia(item, settings, base));
  }
}
