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

/** Whether the sponsors can be shown one after another. This only works in videos, but not in reels. */
export const canRotateSponsors = ({ format, playMode }: VimblyPost) =>
  format !== 'Reel' && playMode !== 'imagePause';

export const sponsorPlacementOf = (post: VimblyPost): 'Static' | 'Roller' =>
  (canRotateSponsors(post) && sectionOf(post, 'Sponsors')?.data.sponsorPlacement) || 'Static';

/** The section that still needs to be filled in before the post can be generated, if there is one. */
export function findIncompleteSection(
  post: Pick<VimblyPost, 'type' | 'sections'>,
): VimblySection | undefined {
  const isFilled: { [Type in VimblySectionType]?: (data: VimblySectionData<Type>) => boolean } = {
    Profile: ({ modifications }) => !!modifications?.baseUserAccountId,
    EventInfo: ({ modifications }) => !!modifications && (post.type !== 'result' || hasScore(modifications)),
    Events: ({ eventsList }) => !!eventsList?.some(({ type }) => type === 'fixture'),
    ...(['squad', 'teamsheet'].includes(post.type) && { Players: ({ teamsheet }) => !!teamsheet?.length }),
    ...(post.type === 'polaroidReel' && {
      Media: ({ mediaList }) => !!mediaList?.some(({ clubMedia }) => clubMedia),
    }),
    ...(post.type === 'drillReel' && { Media: ({ clubMedia, filePathMp4 }) => !!(clubMedia || filePathMp4) }),
  };
  return post.sections.find(({ type, data }) => {
    const check = isFilled[type] as ((data: unknown) => boolean) | undefined;
    return check && !check(data);
  });
}

/** Returns a copy of the post with changes in one section. */
export function withChangedSection<Type extends VimblySectionType>(
  post: VimblyPost,
  type: Type,
  change: Partial<VimblySectionData<Type>>,
): VimblyPost {
  const sections = post.sections.map((section) =>
    section.type === type ? ({ ...section, data: { ...section.data, ...change } } as VimblySection) : section,
  );
  return { ...post, sections };
}

/** The post that is open in the builder. Changes are published as a new object. */
export class PostUpdater extends BehaviorSubject<VimblyPost> {
  private readonly latestPost = signal(this.value);
  readonly post: Signal<VimblyPost> = this.latestPost.asReadonly();
  /** The server's version of a post whose changes were stored on the device. */
  base?: VimblyPost;
  /** The key of the post's backup on the device, until it is saved. */
  key: string | undefined = crypto.randomUUID();
  /** The element of a video that the person is editing, such as "Photo2". The preview jumps to it. */
  readonly previewedElement = signal<{ element: string } | undefined>(undefined);

  override next(post: VimblyPost): void {
    this.latestPost.set(post);
    super.next(post);
  }

  /** Changes some fields of a section. */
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

  /** Moves the preview of a video to this element. */
  protected showInPreview(element: string): void {
    this.postUpdater().previewedElement.set({ element });
  }

  /** Changes the section, and optionally fields of the post itself, such as `playMode`. */
  protected update(change: Partial<VimblySectionData<Type>>, post: Partial<VimblyPost> = {}): void {
    const { value } = this.postUpdater();
    const type = this.section().type as Type;
    this.postUpdater().next({ ...withChangedSection(value, type, change), ...post });
  }
}
