import { hasSamePicture } from '@common/posts/merge-posts';
import { postTypeOf, templates } from '@common/posts/templates';
import type { RenderFields, VimblyPost } from '@common/wire/vimbly';
import type { Request } from '@common/wire/wire';
import { randomUUID } from 'node:crypto';
import { runInBackground } from '../background';
import { Refusal, type Session, type WithUntrustedIds, refuseUnless } from '../handlers';
import { notificationsOf } from '../newsfeed/notifications';
import { isMissingId } from '../record-access';
import { createMedia } from '../shared/media';
import { posterPath, storageOf } from '../shared/storage';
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
  const post = openPost(session, vimblyPostId, 'see');
  // The old picture isn’t deleted, because a list on another device may still show it.
  const thumbnailFileName = `${randomUUID()}.png`;
  storageOf(session.world).save(`${directory}/${thumbnailFileName}`, 'image/png', picture);
  return { vimblyPost: replacePost(session, { ...post, thumbnailFileName }) };
}

type GenerateRequest = WithUntrustedIds<Request<'vimblyGenerate'>>;

/** Creates a picture or video of a post, and tells the person when it is ready. */
export function generate(session: Session, asked: GenerateRequest): { vimblyPost: VimblyPost } {
  const { vimblyPostId, mimeType, renderRequest } = asked;
  refuseUnless(['image/png', 'video/mp4'].includes(mimeType), 'You can only create images and videos');
  const post = isMissingId(vimblyPostId)
    ? createTemplatePost(session, asked)
    : openPost(session, vimblyPostId, 'see');
  const vimblyPost = replacePost(session, { ...post, status: 'Generating' });
  const request = { ...asked, renderRequest: withOutputFormat(renderRequest, mimeType) };
  runInBackground(() => renderAndNotify(session, vimblyPost, request, post.status));
  return { vimblyPost };
}

const withOutputFormat = (fields: RenderFields, mimeType: string): RenderFields => ({
  ...fields,
  output_format: mimeType === 'video/mp4' ? 'mp4' : 'png',
});

async function renderAndNotify(
  session: Session,
  asked: VimblyPost,
  request: GenerateRequest,
  before: VimblyPost['status'],
): Promise<void> {
  const { world, club, userId } = session;
  const { vimblyPostId } = asked;
  const tell = (data: { vimblyPost?: VimblyPost; error?: string }) =>
    world.sendPush({ method: 'vimblyGenerate', club, data, userIds: [userId] });
  try {
    const { renderRequest, mimeType, title } = request;
    const press = rendererOf(world);
    const made = await press.render(world, renderRequest);
    const poster =
      mimeType === 'video/mp4' && (await press.render(world, { ...renderRequest, output_format: 'png' }));
    const post = postsOf(world).get(vimblyPostId);
    if (!post) return;
    const extension = mimeType === 'video/mp4' ? 'mp4' : 'png';
    const folder = `${post.directory}/${randomUUID()}`;
    const originalFileLocation = `${folder}/originals/original.${extension}`;
    const storage = storageOf(world);
    storage.save(originalFileLocation, mimeType, made);
    if (poster) {
      storage.save(posterPath(folder), 'image/png', poster);
    }
    const generatedClubMedia = createMedia(world, {
      dravoVoucherId: post.dravoVoucherId,
      userAccountId: userId,
      mimeType,
      originalFileLocation,
      originalFileName: `${title || 'post'}.${extension}`,
      originalExt: extension,
      originalSize: made.length,
      originalWidth: renderRequest.max_width ?? 1080,
      totalStorageSize: made.length,
      mediaDirectory: folder,
      thumbsDirectory: `${folder}/thumbnails`,
      thumbnailStatus: 'success',
      caption: sharingCaption(request),
      previewFileLocations: poster ? [{ ext: 'mp4', path: originalFileLocation }] : [],
    });
    const { clubMediaId: generatedClubMediaId } = generatedClubMedia;
    const status = hasSamePicture(asked, post) ? 'Generated' : 'Draft';
    const vimblyPost = replacePost(session, { ...post, status, generatedClubMediaId, generatedClubMedia });
    if (tell({ vimblyPost })) return;
    // If the person has closed the app, they get a notification instead.
    const news = { contentType: 'VimblyPost', vimblyPost };
    notificationsOf(world).add(userId, club, 'created', [], Date.now(), news);
  } catch (error) {
    if (!(error instanceof Refusal)) {
      console.error(error);
    }
    const post = postsOf(world).get(vimblyPostId);
    if (!post) return;
    const reason =
      error instanceof Refusal ? error.message : 'We couldn’t create the image. Please try again.';
    // The picture that was created before is still up to date.
    const status = before === 'Generated' && hasSamePicture(asked, post) ? before : 'Draft';
    tell({ vimblyPost: replacePost(session, { ...post, status }), error: reason });
  }
}

function replacePost({ world }: Session, post: VimblyPost): VimblyPost {
  postsOf(world).set(post.vimblyPostId, post);
  return post;
}

/**
 * Creates a post for a picture that is made directly from a template, so that people can find and share the picture
 * like all others.
 */
function createTemplatePost(session: Session, { renderRequest }: GenerateRequest): VimblyPost {
  const id = renderRequest.template_id;
  const template = templates.find((one) => one.id === id);
  const type = template && postTypeOf(template);
  return storePost(session, {
    postTemplateId: id,
    ...(template && { format: template.format }),
    ...(type && { type }),
  });
}

/** The text for sharing a post: what it is about, followed by the address of its page. */
function sharingCaption({ title, description = '', eventUrl = '' }: GenerateRequest): string {
  // The title and the description may name the same match, such as "Result: Falcons vs Rovers" and "Falcons vs Rovers,
  // 3 May". Then it appears only once.
  const name = title.replace(/^.*?: /, '');
  const isSame = !!name && description.startsWith(name);
  const about = isSame ? [title + description.slice(name.length)] : [title, description];
  return [...about, eventUrl].filter(Boolean).join('\n');
}
