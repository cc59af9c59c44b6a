/*
 * Edits the player of a post: who it is, the texts, and the picture or video with its settings.
 * The player is stored in the section's `modifications`, and the computed signals derive the
 * contact, the durations and the complete media settings from it. Dialogs return a result or
 * nothing, and most results go through `modify`, which merges them into the player and calls
 * `update`. Aligning and masking also set a flag, so that the thumbnail is renewed once when the
 * section closes.
 */
import { Component, computed, inject, type OnDestroy, viewChild } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { MoreInfoService } from '@app/shared/data/more-info.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService, tallSheet } from '@app/shared/modal.service';
import type { ClubMedia } from '@common/wire/media';
import type { VimblyMediaSettings, VimblyPlayer, VimblyPost } from '@common/wire/vimbly';
import { TranslatePipe } from '@ngx-translate/core';
import { mediaSettings } from '../data/new-post.service';
import { teamsheetEntryOf } from '../data/player-search';
import { PostMediaService } from '../data/post-media.service';
import { VimblySectionScreen } from '../data/sections';
import { VimblyPlayerVisService } from '../data/vimbly-player-vis.service';
import { addPlayers } from '../vimbly.screens';
import { MediaDropComponent } from './media-drop.component';
import { MediaSettingsComponent } from './media-settings.component';
import { SectionFrameComponent } from './section-frame.component';
import { UnpublishedComponent } from './unpublished.component';

/** The durations of the player's video in seconds, if the template doesn't have its own. */
const durations = { durationMin: 6, durationStandard: 8, durationMax: 10 };

/** The section of the builder for the player whom a post is about. */
@Component({
  selector: 'app-player-selection',
  imports: [
    ionic,
    MediaDropComponent,
    MediaSettingsComponent,
    SectionFrameComponent,
    TranslatePipe,
    UnpublishedComponent,
    UserImageComponent,
  ],
  templateUrl: './player-selection.component.html',
  styleUrls: ['./sections.css', './player-selection.component.css'],
})
export class PlayerSelectionComponent extends VimblySectionScreen<'Profile'> implements OnDestroy {
  private readonly addressBook = inject(AddressBookService);
  private readonly modals = inject(ModalService);
  private readonly mediaDialogs = inject(PostMediaService);
  private readonly moreInfo = inject(MoreInfoService);
  private readonly previewVisibility = inject(VimblyPlayerVisService);

  /**
   * Undefined while the template doesn't show the drop area, hence the optional call in
   * `changeMedia`.
   */
  private readonly mediaDrop = viewChild(MediaDropComponent);
  private readonly members = toSignal(this.addressBook.viewAddressBook);
  /** True if the post needs a new thumbnail when this section closes. */
  private hasChanges = false;

  protected readonly fields = ['firstName', 'lastName', 'tagLine', 'shirtNumber'] as const;
  /**
   * `modifications` can exist without a player, for example with just a `clubMedia` from which the
   * post was started. Only a `baseUserAccountId` makes it a player.
   */
  protected readonly player = computed(() => {
    const player = this.data().modifications;
    return player?.baseUserAccountId ? player : undefined;
  });
  /**
   * Reading `members()` makes this run again when the address book emits. Without it, a contact
   * that loads late could stay missing.
   */
  protected readonly contact = computed(() => {
    const id = this.player()?.baseUserAccountId;
    return id && this.members() ? this.addressBook.getLoadedContact(id) : undefined;
  });
  /**
   * The template's own durations count only if it has a `durationStandard`. A limit that is absent
   * from the data then keeps its value from the constant, such as 6 for `durationMin`.
   */
  protected readonly durations = computed(() =>
    this.data().durationStandard ? { ...durations, ...this.data() } : durations,
  );
  /**
   * Saved settings win over the defaults. A saved duration of 0 or undefined would win as well, so
   * it is replaced afterwards: with the standard durations, 0 becomes 8.
   */
  protected readonly settings = computed(() => {
    const settings = { ...this.getDefaultSettings(), ...this.player()?.mediaSettings };
    return { ...settings, duration: settings.duration || this.durations().durationStandard };
  });

  /**
   * The section itself has no further changes at this point. The empty update only requests the
   * new thumbnail.
   */
  ngOnDestroy(): void {
    if (this.hasChanges) {
      this.update({}, { updateThumb: true });
    }
  }

  /** Replaces the player. The texts and pictures of the previous player are removed. */
  protected async addPlayer(): Promise<void> {
    const inputs = { single: true, currentUser: this.currentUser(), selected: [] };
    // The preview is hidden for as long as the dialog is open, so the opening has to happen inside
    // the callback.
    const result = await this.previewVisibility.whileHidden(() =>
      this.modals.open(addPlayers, inputs, tallSheet),
    );
    // The result is empty if the dialog was closed without a choice. This section holds one
    // player, so a list is ignored, too.
    if (!result || Array.isArray(result.selected)) return;

    const { userAccountId, firstName, lastName, shirtNumber } = teamsheetEntryOf(result.selected);
    const newPlayer: VimblyPlayer = { baseUserAccountId: userAccountId, firstName, lastName, shirtNumber };
    // Must be read before `update` replaces the modifications.
    const previousData = this.data().modifications;
    // If the post was started from a picture or video, keep it for the first player who is chosen.
    const isFirstPlayer = !this.player();
    if (isFirstPlayer && previousData?.clubMedia) {
      newPlayer.clubMedia = previousData.clubMedia;
      newPlayer.mediaSettings = previousData.mediaSettings;
    }
    this.update({ modifications: newPlayer }, { updateThumb: true });
  }

  /**
   * Drops the whole object, including texts and media. After that, `modify` does nothing until a
   * new player is added.
   */
  protected remove(): void {
    this.update({ modifications: undefined });
  }

  /** Changes the texts or the picture of the player, and optionally fields of the post itself. */
  protected modify(playerChanges: Partial<VimblyPlayer>, postChanges: Partial<VimblyPost> = {}): void {
    // Uses the raw modifications and not `player()`, so that media can also be changed before a
    // player is chosen. Without modifications, the changes are dropped.
    const player = this.data().modifications;
    if (player) {
      // The merge is shallow: a `mediaSettings` in the changes replaces the old one completely.
      // Callers therefore pass full settings and not just the changed field.
      this.update({ modifications: { ...player, ...playerChanges } }, postChanges);
    }
  }

  /**
   * A cleared field is stored as an empty string, never as null or undefined.
   */
  protected changeText(field: (typeof this.fields)[number], text: string | null | undefined): void {
    this.modify({ [field]: text ?? '' });
  }

  /**
   * Starts from the merged settings, so the first change also saves the defaults with the player.
   * Changing the brightness to 10, for example, stores the standard duration along with it.
   */
  protected changeMediaSettings(change: Partial<VimblyMediaSettings>): void {
    this.modify({ mediaSettings: { ...this.settings(), ...change } });
  }

  /** Chooses a picture or video from the library, which starts in the default position. */
  protected async pickMedia(): Promise<void> {
    const clubMedia = await this.mediaDialogs.pickMedia();
    if (!clubMedia) return;
    const isVideo = clubMedia.mimeType.includes('video');
    // A video also switches the post to playing. For a picture, the empty object leaves the play
    // mode as it is.
    const postChanges: Partial<VimblyPost> = isVideo ? { playMode: 'play' } : {};
    this.modify({ clubMedia, mediaSettings: this.getDefaultSettings() }, postChanges);
  }

  /** Uploads a file, or edits an item of the library, and uses the result for this player. */
  protected async addMedia(source: { file?: File; media?: ClubMedia; removeBg?: boolean }): Promise<void> {
    const clubMedia = await this.mediaDialogs.addMedia(source);
    if (clubMedia) {
      // Unlike `pickMedia`, this keeps the position and the other settings. Only the mask is
      // cleared, and the key has to be given as undefined to override the one from `settings()`.
      this.modify({ clubMedia, mediaSettings: { ...this.settings(), maskFilename: undefined } });
    }
  }

  protected async changeMedia(event: Event): Promise<void> {
    // At most one of the branches below applies. Any other result, such as none, changes nothing
    // here.
    const choice = await this.mediaDialogs.changeMedia(event);
    if (choice === 'remove') {
      // Only the item goes. Its `mediaSettings` stay with the player.
      this.modify({ clubMedia: undefined });
    }
    if (choice === 'upload') {
      void this.mediaDrop()?.openFilePicker();
    }
    if (choice === 'mediaLibrary') {
      await this.pickMedia();
    }
  }

  protected async alignMedia(item: ClubMedia): Promise<void> {
    const frameSize = this.data().base;
    // The dialog starts from the merged settings, and its result replaces them as a whole.
    const newSettings = await this.mediaDialogs.alignMedia(item, this.settings(), this.post(), frameSize);
    if (newSettings) {
      // Postpones the thumbnail to `ngOnDestroy`, so that several adjustments in a row request it
      // only once.
      this.hasChanges = true;
      this.modify({ mediaSettings: newSettings });
    }
  }

  protected async editMask(item: ClubMedia): Promise<void> {
    const { maskFilename } = this.settings();
    const result = await this.mediaDialogs.editMask(item, maskFilename, this.post(), this.currentClub());
    if (result) {
      this.hasChanges = true;
      // The dialog returns either the name of a mask file or the word `delete`. The latter must
      // become undefined, or it would be saved as a file name.
      this.changeMediaSettings({ maskFilename: result === 'delete' ? undefined : result });
    }
  }

  protected explainDuration(event: Event): void {
    // Keeps the click from also reaching the elements around the button.
    event.stopPropagation();
    void this.moreInfo.moreInfo(event, {
      heading: 'Vimbly.builder.components.media.mediaDuration',
      message: 'Vimbly.builder.components.media.mediaDurationText',
    });
  }

  /**
   * The duration is the template's `durationStandard` if it has one, and otherwise 8. `settings`
   * builds on this, so it mustn't read `settings` itself, which would be circular.
   */
  private getDefaultSettings(): VimblyMediaSettings {
    return mediaSettings({ duration: this.durations().durationStandard });
  }
}
