import { inject, Service } from '@angular/core';
import { ClubMediaService } from '@app/shared/data/media/club-media.service';
import { ModalService } from '@app/shared/modal.service';
import { playerPictureSize } from '@common/posts/templates';
import type { ClubMedia } from '@common/wire/media';
import type { ClubRecord } from '@common/wire/session';
import type { VimblyMediaBase, VimblyMediaSettings, VimblyPost } from '@common/wire/vimbly';
import { changeMediaMenu, clubMediaPicker, editMask, mediaTools } from '../vimbly.screens';
import { EditMediaService } from './edit-media.service';
import { templateIdOf } from './rendering.service';
import { getTagArray, type PickedTag } from './resource-tags';
import { VimblyPlayerVisService } from './vimbly-player-vis.service';

const modalStyle = { cssClass: 'mediaModal', backdropDismiss: false };

/** Dialogs to choose and edit the picture or video of a post. They return undefined if the user cancels. */
@Service()
export class PostMediaService {
  private readonly modals = inject(ModalService);
  private readonly clubMedia = inject(ClubMediaService);
  private readonly mediaEditor = inject(EditMediaService);
  private readonly previewVisibility = inject(VimblyPlayerVisService);

  /** Opens a menu to replace or remove the picture or video, beside the tapped element. */
  changeMedia(event: Event): Promise<'edit' | 'remove' | 'upload' | 'mediaLibrary' | undefined> {
    return this.modals.open(changeMediaMenu, { showEdit: false }, { openedBy: event });
  }

  /** Opens the media library. If a member is given, it first shows the items with that member. */
  pickMedia(member?: Pick<PickedTag, 'userAccountId' | 'firstName' | 'lastName'>) {
    const resourceTags = member?.userAccountId ? getTagArray([member]) : undefined;
    return this.previewVisibility.whileHidden(() =>
      this.modals.open(clubMediaPicker, { editMode: false, resourceTags }, modalStyle),
    );
  }

  /** Uploads a new file to the library, or opens an item of the library in the editor. */
  async addMedia(source: {
    file?: File;
    media?: ClubMedia;
    removeBg?: boolean;
  }): Promise<ClubMedia | undefined> {
    const isUsable = source.file ? this.mediaEditor.acceptsFile(source.file) : !!source.media;
    if (!isUsable) return undefined;

    const inputs = { ...source, fromMediaPanel: true };
    const result = await this.previewVisibility.whileHidden(() =>
      this.modals.open(mediaTools, inputs, modalStyle),
    );
    return result && 'clubMediaId' in result ? result : undefined;
  }

  /** Opens the editor for a mask. Returns the address of the new mask, or "delete" if the user has removed the mask. */
  editMask(
    item: ClubMedia,
    mask: string | undefined,
    socialPost: VimblyPost,
    currentClub: ClubRecord,
  ): Promise<string | undefined> {
    const clubMediaUrl = this.clubMedia.getPreviewPath(item);
    const inputs = { clubMediaUrl, mask, mimeType: item.mimeType, socialPost, currentClub };
    return this.previewVisibility.whileHidden(() => this.modals.open(editMask, inputs, modalStyle));
  }

  /**
   * Opens the page to position a picture or video. By default, its frame has the size of a player's picture on the
   * post.
   */
  alignMedia(
    item: ClubMedia,
    settings: VimblyMediaSettings,
    post?: VimblyPost,
    frameSize: VimblyMediaBase | undefined = post && playerPictureSize(templateIdOf(post)),
  ): Promise<VimblyMediaSettings | undefined> {
    return this.previewVisibility.whileHidden(() => this.mediaEditor.alignMedia(item, settings, frameSize));
  }
}
