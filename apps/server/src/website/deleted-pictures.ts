import { MINUTE_MS } from '@common/time';
import type { SiteImage } from '@common/wire/website';
import { runLater } from '../background';
import { labelsOf } from '../contacts/records';
import { storageOf } from '../shared/storage';
import type { StoredClub, World } from '../world';
import { siteFor, siteOf } from './demo';
import { publishedSite } from './published';

/** Somebody may just have put a deleted picture on a page, and not have saved the page yet. In milliseconds. */
const TIME_TO_SAVE_PAGE_MS = 15 * MINUTE_MS;

/** Remembers which pictures a new version of the website’s library no longer contains, to delete their files later. */
export function rememberDeletedPictures(
  world: World,
  club: StoredClub,
  previousLibrary = '[]',
  newLibrary: string,
): void {
  const { deletedPictures } = siteOf(world, club);
  const images = JSON.parse(previousLibrary) as SiteImage[];
  const urls = images.flatMap(({ imgUrl, imgThumbUrl }) => [imgUrl, imgThumbUrl ?? '']);
  for (const url of urls) {
    const isUploaded = /^\/storage\/websites\//.test(url);
    if (isUploaded && !newLibrary.includes(url)) {
      deletedPictures.add(url.replace('/storage/', ''));
    }
  }
  runLater(TIME_TO_SAVE_PAGE_MS, () => deleteUnusedPictures(world, club.club));
}

/**
 * Deletes the files of pictures that were deleted from the library, as soon as no page shows them any more. Otherwise,
 * everybody who has copied the address of such a picture could still open it.
 */
export function deleteUnusedPictures(world: World, club: string): void {
  const site = siteFor(world, club);
  if (!site?.deletedPictures.size) return;

  // People can’t restore the earlier copies of files, so these don’t count.
  const currentFiles = [...site.files].filter(([name]) => !name.includes('-saved')).map(([, text]) => text);
  const teamPages = labelsOf(world, club).map(({ sitesData }) => sitesData);
  const texts = [
    ...currentFiles,
    JSON.stringify([...site.pages.values(), ...site.features.values(), teamPages]),
  ];
  const published = publishedSite(world, club);
  for (const path of site.deletedPictures) {
    // The end of the name is unique, and the same in all encodings.
    const [uniqueEnd = path] = /-\d+\.\w+$/.exec(path) ?? [];
    const isShown = published.includesText(uniqueEnd) || texts.some((text) => text.includes(uniqueEnd));
    if (!isShown) {
      storageOf(world).remove(path);
      site.deletedPictures.delete(path);
    }
  }
}
