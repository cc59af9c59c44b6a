import { Component, computed, inject, type OnDestroy, viewChild } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { MoreInfoService } from '@app/shared/data/more-info.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import type { ClubMedia } from '@common/wire/media';
import type { VimblyMediaSettings, VimblyPlayer, VimblyPost } from '@common/wire/vimbly';
import { TranslatePipe } from '@ngx-translate/core';
import { tallSheet } from '../data/looks';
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

/** In seconds, for templates without durations of their own. */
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
  private readonly info = inject(MoreInfoService);
  private readonly previewVisibility = inject(VimblyPlayerVisService);

  private readonly mediaDrop = viewChild(MediaDropComponent);
  private readonly members = toSignal(this.addressBook.viewAddressBook);
  /** True if the post's thumbnail has to be updated. */
  private hasChanges = false;

  protected readonly fields = ['firstName', 'lastName', 'tagLine', 'shirtNumber'] as const;
  protected readonly player = computed(() => {
    const player = this.data().modifications;
    return player?.baseUserAccountId ? player : undefined;
  });
  protected readonly contact = computed(() => {
    const id = this.player()?.baseUserAccountId;
    return id && this.members() ? this.addressBook.getContactSync(id, true) : undefined;
  });
  protected readonly durations = computed(() =>
    this.data().durationStandard ? { ...durations, ...this.data() } : durations,
  );
  protected readonly settings = computed(() => {
    const settings = { ...this.getDefaultSettings(), ...this.player()?.mediaSettings };
    return { ...settings, duration: settings.duration || this.durations().durationStandard };
  });

  ngOnDestroy(): void {
    if (this.hasChanges) {
      this.update({}, { updateThumb: true });
    }
  }

  /** Replaces the player. The texts and pictures of the previous player are removed. */
  protected async addPlayer(): Promise<void> {
    const inputs = { single: true, currentUser: this.currentUser(), selected: [] };
    const answer = await this.previewVisibility.whileHidden(() =>
      this.modals.open(addPlayers, inputs, tallSheet),
    );
    if (!answer || Array.isArray(answer.selected)) return;

    const {
      userAccountId: baseUserAccountId,
      firstName,
      lastName,
      shirtNumber,
    } = teamsheetEntryOf(answer.selected);
    // If the post was started from a picture or video, keep it for the first player who is chosen.
    const { clubMedia, mediaSettings: settings } = (!this.player() && this.data().modifications) || {};
    const medium = clubMedia && { clubMedia, mediaSettings: settings };
    const modifications = { baseUserAccountId, firstName, lastName, shirtNumber, ...medium };
    this.update({ modifications }, { updateThumb: true });
  }

  protected remove(): void {
    this.update({ modifications: undefined });
  }

  protected modify(change: Partial<VimblyPlayer>, post: Partial<VimblyPost> = {}): void {
    const { modifications } = this.postUpdater().value.sections[this.sectionIndex()]?.data as {
      modifications?: VimblyPlayer;
    };
    if (modifications) {
      this.update({ modifications: { ...modifications, ...change } }, post);
    }
  }

  protected changeText(field: (typeof this.fields)[number], text: string | null | undefined): void {
    this.modify({ [field]: text ?? '' });
  }

  protected changeMediaSettings(change: Partial<VimblyMediaSettings>): void {
    this.modify({ mediaSettings: { ...this.settings(), ...change } });
  }

  /** Chooses a picture or video from the library, which starts in the default position. */
  protected async pickMedia(): Promise<void> {
    const clubMedia = await this.mediaDialogs.pickMedia();
    if (!clubMedia) return;
    const plays: Partial<VimblyPost> = clubMedia.mimeType.includes('video') ? { playMode: 'play' } : {};
    this.modify({ clubMedia, mediaSettings: this.getDefaultSettings() }, plays);
  }

  protected async addMedia(what: { file?: File; media?: ClubMedia; removeBg?: boolean }): Promise<void> {
    const clubMedia = await this.mediaDialogs.addMedia(what);
    if (clubMedia) {
      this.modify({ clubMedia, mediaSettings: { ...this.settings(), maskFilename: undefined } });
    }
  }

  protected async changeMedia(event: Event): Promise<void> {
    const answer = await this.mediaDialogs.changeMedia(event);
    if (answer === 'remove') {
      this.modify({ clubMedia: undefined });
    }
    if (answer === 'upload') {
      this.mediaDrop()?.openFilePicker();
    }
    if (answer === 'mediaLibrary') {
      await this.pickMedia();
    }
  }

  protected async alignMedia(item: ClubMedia): Promise<void> {
    const settings = await this.mediaDialogs.alignMedia(item, this.settings(), this.post(), this.data().base);
    if (!settings) return;
    this.hasChanges = true;
    this.modify({ mediaSettings: settings });
  }

  protected async editMask(item: ClubMedia): Promise<void> {
    const { maskFilename } = this.settings();
    const mask = await this.mediaDialogs.editMask(item, maskFilename, this.post(), this.currentClub());
    if (!mask) return;
    this.hasChanges = true;
    this.changeMediaSettings({ maskFilename: mask === 'delete' ? undefined : mask });
  }

  protected explainDuration(event: Event): void {
    event.stopPropagation();
    void this.info.moreInfo(event, {
      heading: 'Vimbly.builder.components.media.mediaDuration',
      message: 'Vimbly.builder.components.media.mediaDurationText',
    });
  }

  private getDefaultSettings(): VimblyMediaSettings {
    return mediaSettings({ duration: this.durations().durationStandard });
  }
}
