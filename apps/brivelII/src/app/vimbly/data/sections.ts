import { computed, Directive, input, type Signal, signal } from '@angular/core';
import { hasScore } from '@common/scores';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import type { VimblyPost, VimblySection, VimblySectionData, VimblySectionType } from '@common/wire/vimbly';
import { BehaviorSubject } from 'rxjs';
import type { VimblyBuilderService } from './vimbly-builder.service';

/** A post's section of a type, if it has one. */
export function sectionOf<Type extends VimblySectionType>(
  { sections }: Pick<VimblyPost, 'sections'>,
  type: Type,
): VimblySection<Type> | undefined {
  return sections.find((section) => section.type === type) as VimblySection<Type> | undefined;
}

/** Sponsors can come one after another in a film, but for a reel. */
export const mayRoll = ({ format, playMode }: VimblyPost) => format !== 'Reel' && playMode !== 'imagePause';

export const sponsorPlacementOf = (post: VimblyPost): 'Static' | 'Roller' =>
  (mayRoll(post) && sectionOf(post, 'Sponsors')?.data.sponsorPlacement) || 'Static';

/** The part without which a post shows nothing, as long as nothing is chosen there. */
export function missingIn(post: Pick<VimblyPost, 'type' | 'sections'>): VimblySection | undefined {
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

/** The post with other data in its section of a type. */
export function withSection<Type extends VimblySectionType>(
  post: VimblyPost,
  type: Type,
  change: Partial<VimblySectionData<Type>>,
): VimblyPost {
  const sections = post.sections.map((section) =>
    section.type === type ? ({ ...section, data: { ...section.data, ...change } } as VimblySection) : section,
  );
  return { ...post, sections };
}

/** The post that is open in the builder. Whoever changes it publishes a new one. */
export class PostUpdater extends BehaviorSubject<VimblyPost> {
  private readonly latest = signal(this.value);
  readonly post: Signal<VimblyPost> = this.latest.asReadonly();
  /** Of what this device kept, and no server has: the post as it was before. */
  base?: VimblyPost;
  /** By which this device knows what it keeps of the post until it is saved. */
  key: string | undefined = crypto.randomUUID();
  /** What the person works at in a film that tells one thing after another, such as "Photo2". */
  readonly looksAt = signal<{ element: string } | undefined>(undefined);

  override next(post: VimblyPost): void {
    this.latest.set(post);
    super.next(post);
  }

  /** Changes fields of a section, as it is now. */
  change<Type extends VimblySectionType>(type: Type, change: Partial<VimblySectionData<Type>>): void {
    this.next(withSection(this.value, type, change));
  }
}

/**
 * A screen on which people change one section of a post. It reads `data()`, and says with `update({ … })` what is
 * different, which the preview shows at once.
 */
@Directive()
export abstract class VimblySectionScreen<Type extends VimblySectionType> {
  readonly sectionIndex = input.required<number>();
  readonly postUpdater = input.required<PostUpdater>();
  /** The type of the open section; an empty text closes it. */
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

  /** Takes the preview of a film to an element. */
  protected show(element: string): void {
    this.postUpdater().looksAt.set({ element });
  }

  /** Also of the post itself, such as its `playMode`. */
  protected update(change: Partial<VimblySectionData<Type>>, post: Partial<VimblyPost> = {}): void {
    const { value } = this.postUpdater();
    const type = this.section().type as Type;
    this.postUpdater().next({ ...withSection(value, type, change), ...post });
  }
}
