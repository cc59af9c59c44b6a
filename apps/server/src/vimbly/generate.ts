import { hasSamePicture } from '@common/posts/merge-posts';
import { postTypeOf, templates } from '@common/posts/templates';
import type { ClubMedia } from '@common/wire/media';
import type { VimblyPost } from '@common/wire/vimbly';
import type { Request } from '@common/wire/wire';
import { randomUUID } from 'node:crypto';
import { runInBackground } from '../background';
import { Refusal, type Session, type WithUntrustedIds, refuseUnless } from '../handlers';
import { notificationsOf } from '../newsfeed/notifications';
import { isMissingId } from '../record-access';
import { createMedia } from '../shared/media';
import { posterPath, storageOf } from '../shared/storage';
import type { World } from '../world';
import { openPost, postsOf, storePost } from './posts';
import { render, rendererOf } from './render/render-service';

/** Creates the small picture of a post for the list of posts. */
export async function makeThumbnail(
  session: Session,
  { vimblyPostId, renderRequest }: WithUntrustedIds<Request<'makeVimblyPostThumbnail'>>,
): Promise<{ vimblyPost: VimblyPost }> {
  const { directory } = openPost(session, vimblyPostId, 'see');
  const picture = await render(session.world, { ...renderRequest, output_format: 'png' });
  // The post may have been changed or deleted while the picture was being drawn.
  const latestPost = openPost(session, vimblyPostId, 'see');
  // Don’t delete the old picture, because a list on another device may still show it.
  const thumbnailFileName = `${randomUUID()}.png`;
  storageOf(session.world).save(`${directory}/${thumbnailFileName}`, 'image/png', picture);
  return { vimblyPost: replacePost(session, { ...latestPost, thumbnailFileName }) };
}

type GenerateRequest = WithUntrustedIds<Request<'vimblyGenerate'>>;

/** A finished graphic. A video also has a poster, which is shown until the video starts. */
interface RenderedFiles {
  content: Buffer;
  poster?: Buffer;
}

/** Creates a picture or video of a post, and tells the person when it is ready. */
export function generate(session: Session, request: GenerateRequest): { vimblyPost: VimblyPost } {
  const { vimblyPostId, mimeType } = request;
  refuseUnless(['image/png', 'video/mp4'].includes(mimeType), 'You can only create images and videos');
  const post = isMissingId(vimblyPostId)
    ? createTemplatePost(session, request)
    : openPost(session, vimblyPostId, 'see');
  const vimblyPost = replacePost(session, { ...post, status: 'Generating' });
  runInBackground(() => renderAndNotify(session, vimblyPost, request, post.status));
  return { vimblyPost };
}

/**
 * Draws a graphic, and tells the person when it is ready. They may change the post meanwhile, so `requestedPost` is the
 * post as it was when they asked for the graphic.
 */
async function renderAndNotify(
  session: Session,
  requestedPost: VimblyPost,
  request: GenerateRequest,
  previousStatus: VimblyPost['status'],
): Promise<void> {
  try {
    const files = await renderFiles(session.world, request);
    const post = postsOf(session.world).get(requestedPost.vimblyPostId);
    if (!post) return;

    const generatedClubMedia = saveGeneratedMedia(session, post, request, files);
    const isUpToDate = hasSamePicture(requestedPost, post);
    const vimblyPost = replacePost(session, {
      ...post,
      status: isUpToDate ? 'Generated' : 'Draft',
      generatedClubMediaId: generatedClubMedia.clubMediaId,
      generatedClubMedia,
    });
    announceGraphic(session, vimblyPost);
  } catch (error) {
    reportFailure(session, requestedPost, previousStatus, error);
  }
}

async function renderFiles(
  world: World,
  { renderRequest, mimeType }: GenerateRequest,
): Promise<RenderedFiles> {
  const renderer = rendererOf(world);
  if (mimeType !== 'video/mp4') {
    return { content: await renderer.render(world, { ...renderRequest, output_format: 'png' }) };
  }
  const content = await renderer.render(world, { ...renderRequest, output_format: 'mp4' });
  const poster = await renderer.render(world, { ...renderRequest, output_format: 'png' });
  return { content, poster };
}

function saveGeneratedMedia(
  { world, userId }: Session,
  post: VimblyPost,
  request: GenerateRequest,
  { content, poster }: RenderedFiles,
): ClubMedia {
  const { mimeType, title, renderRequest } = request;
  const extension = mimeType === 'video/mp4' ? 'mp4' : 'png';
  const folder = `${post.directory}/${randomUUID()}`;
  const originalFileLocation = `${folder}/originals/original.${extension}`;
  const storage = storageOf(world);
  storage.save(originalFileLocation, mimeType, content);
  if (poster) {
    storage.save(posterPath(folder), 'image/png', poster);
  }
  return createMedia(world, {
    dravoVoucherId: post.dravoVoucherId,
    userAccountId: userId,
    mimeType,
    originalFileLocation,
    originalFileName: `${title || 'post'}.${extension}`,
    originalExt: extension,
    originalSize: content.length,
    originalWidth: renderRequest.max_width ?? 1080,
    totalStorageSize: content.length,
    mediaDirectory: folder,
    thumbsDirectory: `${folder}/thumbnails`,
    thumbnailStatus: 'success',
    caption: sharingCaption(request),
    previewFileLocations: poster ? [{ ext: 'mp4', path: originalFileLocation }] : [],
  });
}

/**
 * Tells the person that the graphic is ready. If the app isn’t open on any of their devices, they get a notification.
 */
function announceGraphic(session: Session, vimblyPost: VimblyPost): void {
  const isAppOpen = pushResult(session, { vimblyPost });
  if (!isAppOpen) {
    const content = { contentType: 'VimblyPost', vimblyPost };
    notificationsOf(session.world).add(session.userId, session.club, 'created', [], Date.now(), content);
  }
}

function reportFailure(
  session: Session,
  requestedPost: VimblyPost,
  previousStatus: VimblyPost['status'],
  error: unknown,
): void {
  const isExpected = error instanceof Refusal;
  if (!isExpected) {
    console.error(error);
  }
  const post = postsOf(session.world).get(requestedPost.vimblyPostId);
  if (!post) return;

  const isPreviousGraphicUpToDate = previousStatus === 'Generated' && hasSamePicture(requestedPost, post);
  const status = isPreviousGraphicUpToDate ? 'Generated' : 'Draft';
  const message = isExpected ? error.message : 'We couldn’t create the image. Please try again.';
  pushResult(session, { vimblyPost: replacePost(session, { ...post, status }), error: message });
}

/** Sends the result to the person’s devices. Returns false if none of them has the app open. */
function pushResult(
  { world, club, userId }: Session,
  data: { vimblyPost?: VimblyPost; error?: string },
): boolean {
  const deviceCount = world.sendPush({ method: 'vimblyGenerate', club, data, userIds: [userId] });
  return !!deviceCount;
}

function replacePost({ world }: Session, post: VimblyPost): VimblyPost {
  postsOf(world).set(post.vimblyPostId, post);
  return post;
}

/**
 * Creates a post for a picture that was made directly from a template. With this post, people can find and share the
 * picture like all others.
 */
function createTemplatePost(session: Session, { renderRequest }: GenerateRequest): VimblyPost {
  const template = templates.find(({ id }) => id === renderRequest.template_id);
  const content: Partial<VimblyPost> = { postTemplateId: renderRequest.template_id };
  if (template) {
    content.format = template.format;
  }
  const type = template && postTypeOf(template);
  if (type) {
    content.type = type;
  }
  return storePost(session, content);
}

/** The text for sharing a post: what it is about, followed by the address of its page. */
function sharingCaption({ title, description = '', eventUrl = '' }: GenerateRequest): string {
  // If the title and the description name the same match, name it only once. An example is "Result: Falcons vs Rovers"
  // with the description "Falcons vs Rovers, 3 May".
  const prefix = /^.*?: /;
  const matchName = title.replace(prefix, '');
  const isSameMatch = !!matchName && description.startsWith(matchName);
  const lines = isSameMatch ? [title + description.slice(matchName.length)] : [title, description];
  return [...lines, eventUrl].filter(Boolean).join('\n');
}
