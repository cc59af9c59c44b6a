import { cleanFileName, maxUploadMegabytes } from '@common/uploads';
import type { ClubRecord } from '@common/wire/session';
import type { ContentBlock, SiteDocument, WebsiteMethods } from '@common/wire/website';
import { areaState } from '../area-state';
import { createPdf } from '../demo/pdf';
import { daysFromToday } from '../demo/tools';
import { parseMultipartForm } from '../form-parts';
import { allowUpload, type Handlers, type Paths, refuseUnless } from '../handlers';
import { matchesId } from '../record-access';
import { storageOf } from '../shared/storage';
import type { World } from '../world';
import { siteOf } from './demo';
import { publishedSite } from './published';
import { canUploadFiles } from './rights';

/**
 * The types of documents that a page can offer. Files of other types are stored as binary data, so that browsers
 * download them and don’t open them.
 */
const documentTypes: Record<string, [SiteDocument['type'], string]> = {
  pdf: ['PDF', 'application/pdf'],
  doc: ['WORD', 'application/msword'],
  docx: ['WORD', 'application/vnd.openxmlformats-officedocument.wordprocessingml.document'],
  xls: ['EXCL', 'application/vnd.ms-excel'],
  xlsx: ['EXCL', 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet'],
  csv: ['EXCL', 'text/csv'],
};
const MAX_DOCUMENT_BYTES = maxUploadMegabytes('document') * 1_000_000;

/** The documents of each club’s website, by `dravoVoucherId`. */
const documentsOf = areaState((world) => {
  const folder = world.clubs.get('saltmarsh')?.dravoVoucherId ?? 0;
  const addDemoDocument = (title: string, text: string, uploadedAt: number) =>
    storeDocument(world, folder, `${title}.pdf`, createPdf(title, [text]), uploadedAt);
  const lightsDocument = addDemoDocument(
    'What the lights cost',
    'Two raffles, two sponsored swims and one very patient electrician.',
    daysFromToday(-40, 18),
  );
  const rulesDocument = addDemoDocument(
    'Floodlight rules',
    'Half past nine from Monday to Friday, eight at weekends.',
    daysFromToday(-12, 18),
  );
  return new Map<number, SiteDocument[]>([[folder, [rulesDocument, lightsDocument]]]);
});

export const documentHandlers: Pick<Handlers<WebsiteMethods>, 'findSiteDocs' | 'deleteSiteDoc'> = {
  findSiteDocs: (_, { world, clubRecord }) => ({
    siteDocs: documentsOf(world).get(clubRecord.dravoVoucherId) ?? [],
  }),
  deleteSiteDoc: ({ id: requestedId }, { world, clubRecord, rights }) => {
    const { dravoVoucherId } = clubRecord;
    refuseUnless(rights.canEditWebsite, 'Only webmasters can change the website');
    const documents = documentsOf(world).get(dravoVoucherId) ?? [];
    const document = documents.find(({ id }) => matchesId(requestedId, id));
    refuseUnless(document, 'We can’t find this document');
    storageOf(world).remove(storagePathOf(document.docSourceUrl));
    removeFromPages(world, clubRecord, document);
    const otherDocuments = documents.filter(({ id }) => id !== document.id);
    documentsOf(world).set(dravoVoucherId, otherDocuments);
    return { id: document.id };
  },
};

export const documentPaths = (world: World): Paths => ({
  'POST /brivel/Websites/UploadFile': allowUpload(async ({ body, sessionIn }) => {
    const form = await parseMultipartForm(body);
    const file = form.get('file');
    const folder = Number(form.get('directoryFromId'));
    const club = [...world.clubs.values()].find(({ dravoVoucherId }) => dravoVoucherId === folder);
    refuseUnless(club && canUploadFiles(sessionIn(club.club)), 'Only webmasters can change the website');
    refuseUnless(
      file instanceof Blob && file.size > 0 && file.size <= MAX_DOCUMENT_BYTES,
      'This isn’t a document',
    );
    const name = String(form.get('customFileName') || 'document');
    const content = Buffer.from(await file.arrayBuffer());
    const document = storeDocument(world, folder, name, content, Date.now());
    const otherDocuments = documentsOf(world).get(folder) ?? [];
    documentsOf(world).set(folder, [document, ...otherDocuments]);
    return document;
  }),
});

/** Removes a deleted document from all pages, both published and unpublished. */
function removeFromPages(
  world: World,
  club: Pick<ClubRecord, 'club' | 'dravoVoucherId'>,
  { docSourceUrl }: SiteDocument,
): void {
  const { files } = siteOf(world, club);
  for (const [name, text] of files) {
    if (name.endsWith('.json')) {
      files.set(name, removeDocument(text, docSourceUrl));
    }
  }
  publishedSite(world, club.club).changeTexts((text) => removeDocument(text, docSourceUrl));
}

/** Removes documents from the text of a page if they were deleted while somebody was editing this text. */
export function removeDeletedDocuments(world: World, text: string): string {
  const documentUrls = text.match(/\/storage\/websites\/\d+\/documents\/[^"]+/g) ?? [];
  const deletedUrls = documentUrls.filter((url) => !storageOf(world).find(storagePathOf(url)));
  return deletedUrls.reduce(removeDocument, text);
}

const storagePathOf = (documentUrl: string): string => documentUrl.replace(/^\/storage\//, '');

/** Removes a document from the text of a page, and blocks that are empty without it. */
function removeDocument(text: string, docSourceUrl: string): string {
  if (!text.includes(docSourceUrl)) return text;

  const removeFromBlock = (block: ContentBlock | null) => {
    // Pages may contain invalid blocks. Leave these as they are, because an error would stop the removal on all other
    // pages.
    if (block?.type !== 'DOCUMENTS' || !Array.isArray(block.blockData)) return [block];

    const blockData = block.blockData.filter(
      (document: SiteDocument | null) => document?.docSourceUrl !== docSourceUrl,
    );
    return blockData.length ? [{ ...block, blockData }] : [];
  };
  // `JSON.parse` calls this function for every value in the page.
  const removeFromValue = (key: string, value: (ContentBlock | null)[]) => {
    const isListOfBlocks = key === 'blocks' && Array.isArray(value);
    return isListOfBlocks ? value.flatMap(removeFromBlock) : value;
  };
  return JSON.stringify(JSON.parse(text, removeFromValue));
}

function storeDocument(
  world: World,
  folder: number,
  name: string,
  content: Buffer,
  dateUploaded: number,
): SiteDocument {
  const id = world.nextId('siteDocument');
  const fileName = cleanFileName(name);
  const [, extension = ''] = /\.(\w+)$/.exec(fileName) ?? [];
  const [type, mimeType] = documentTypes[extension.toLowerCase()] ?? ['OTHER', 'application/octet-stream'];
  // A random name, so that nobody can guess the address of a document.
  const path = `websites/${folder}/documents/${id}-${crypto.randomUUID()}/${fileName}`;
  storageOf(world).save(path, mimeType, content);
  return { id, type, fileName, sizeBytes: content.length, dateUploaded, docSourceUrl: `/storage/${path}` };
}
