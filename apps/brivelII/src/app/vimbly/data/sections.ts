import { computed, Directive, input, type Signal, signal } from '@angular/core';
import { hasScore } from '@common/scores';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import type { VimblyPost, VimblySection, VimblySectionData, VimblySectionType } from '@common/wire/vimbly';
import { BehaviorSubject } from 'rxjs';
import type { VimblyBuilderService } from './vimbly-builder.service';

/** Returns the post's section of this type, if there is one. */
export function sectionOf<Type extends VimblySectionType>(
  { sections }: Pick<VimblyPost, 'sections'>,
  type: Type,
): VimblySection<Type> | undefined {
  return sections.find((section) => section.type === type) as VimblySection<Type> | undefined;
}

/** Whether the sponsors can be shown one after another. This is only possible in videos, and not in reels. */
export const canRotateSponsors = ({ format, playMode }: VimblyPost) =>
  format !== 'Reel' && playMode !== 'imagePause';

/** "Static" shows all sponsors at once, and "Roller" one after another. */
export function sponsorPlacementOf(post: VimblyPost): 'Static' | 'Roller' {
  if (!canRotateSponsors(post)) return 'Static';
  const chosenPlacement = sectionOf(post, 'Sponsors')?.data.sponsorPlacement;
  return chosenPlacement || 'Static';
}

/** The section that still needs to be filled in before the post can be generated, if there is one. */
export function findIncompleteSection(
  post: Pick<VimblyPost, 'type' | 'sections'>,
): VimblySection | undefined {
  return post.sections.find((section) => !isComplete(section, post.type));
}

function isComplete(section: VimblySection, postType: VimblyPost['type']): boolean {
  switch (section.type) {
    case 'Profile':
      return !!section.data.modifications?.baseUserAccountId;
    case 'EventInfo': {
      const match = section.data.modifications;
      const needsScore = postType === 'result';
      return !!match && (!needsScore || hasScore(match));
    }
    case 'Events':
      return !!section.data.eventsList?.some(({ type }) => type === 'fixture');
    case 'Players': {
      const needsPlayers = postType === 'squad' || postType === 'teamsheet';
      return !needsPlayers || !!section.data.teamsheet?.length;
    }
    case 'Media': {
      const { mediaList, clubMedia, filePathMp4 } = section.data;
      if (postType === 'polaroidReel') return !!mediaList?.some((item) => item.clubMedia);
      return postType !== 'drillReel' || !!clubMedia || !!filePathMp4;
    }
    default:
      return true;
  }
}

/** Returns a copy of the post with changes in one section. */
export function withChangedSection<Type extends VimblySectionType>(
  post: VimblyPost,
  type: Type,
  changes: Partial<VimblySectionData<Type>>,
): VimblyPost {
  const sections = post.sections.map((section) => {
    if (section.type !== type) return section;
    return { ...section, data: { ...section.data, ...changes } } as VimblySection;
  });
  return { ...post, sections };
}

/** The post that is open in the builder. It emits a new object for each change. */
export class PostUpdater extends BehaviorSubject<VimblyPost> {
  private readonly latestPost = signal(this.value);
  readonly post: Signal<VimblyPost> = this.latestPost.asReadonly();
  /** If unsaved changes were restored from the device, this is the server's version of the post. */
  serverPost?: VimblyPost;
  /** The key of the post's backup on the device, until it is saved. */
  backupKey: string | undefined = crypto.randomUUID();
  /** The element of a video that the user is editing, such as "Photo2". The preview jumps to it. */
  readonly previewedElement = signal<{ element: string } | undefined>(undefined);

  override next(post: VimblyPost): void {
    this.latestPost.set(post);
    super.next(post);
  }

  changeSection<Type extends VimblySectionType>(type: Type, change: Partial<VimblySectionData<Type>>): void {
    this.next(withChangedSection(this.value, type, change));
  }
}

/**
 * The base class for components that edit one section of a post. They read `data()` and call `update({ … })`, and the
 * preview shows the change at once.
 */
@Directive()
export abstract class VimblySectionScreen<Type extends VimblySectionType> {
  readonly sectionIndex = input.required<number>();
  readonly postUpdater = input.required<PostUpdater>();
  /** The type of the open section. An empty text closes it. */
  readonly desktopSection = input.required<BehaviorSubject<string>>();
  readonly vimblyBuilderService = input.required<VimblyBuilderService>();
  readonly currentUser = input.required<CurrentUser>();
  readonly currentClub = input.required<ClubRecord>();

  protected readonly post = computed(() => this.postUpdater().post());
  protected readonly section = computed(
    () => this.post().sections[this.sectionIndex()] as unknown as VimblySection<Type>,
  );
  protected readonly data = computed(() => this.section().data as VimblySectionData<Type>);
  protected readonly sectionsLength = computed(() => this.post().sections.length);

  /** Moves the preview of a video to the time at which this element appears. */
  protected showInPreview(element: string): void {
    this.postUpdater().previewedElement.set({ element });
  }

  /** Changes the section, and optionally fields of the post itself, such as `playMode`. */
  protected update(
    sectionChanges: Partial<VimblySectionData<Type>>,
    postChanges: Partial<VimblyPost> = {},
  ): void {
    const updater = this.postUpdater();
    const type = this.section().type as Type;
    updater.next({ ...withChangedSection(updater.value, type, sectionChanges), ...postChanges });
  }
}
