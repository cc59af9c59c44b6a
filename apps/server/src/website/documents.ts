import { cleanFileName, maxUploadMegabytes } from '@common/uploads';
import type { ClubRecord } from '@common/wire/session';
import type { ContentBlock, SiteDocument, WebsiteMethods } from '@common/wire/website';
import { createPdf } from '../demo/pdf';
import { daysFromToday } from '../demo/tools';
import { parseMultipartForm } from '../form-parts';
import { allowUpload, type Handlers, type Paths, refuseUnless } from '../handlers';
import { matchesId } from '../record-access';
import { storageOf } from '../shared/storage';
import { areaState, type World } from '../world';
import { siteOf } from './pages';
import { publishedSite } from './published';
import { canUploadFiles } from './rights';

/** The types of documents that a page can offer. All others are stored in a way that no browser opens. */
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
  const documents = new Map<number, SiteDocument[]>();
  const folder = world.clubs.get('saltmarsh')?.dravoVoucherId ?? 0;
  for (const [days, name, text] of [
    [-40, 'What the lights cost.pdf', 'Two raffles, two sponsored swims and one very patient electrician.'],
    [-12, 'Floodlight rules.pdf', 'Half past nine from Monday to Friday, eight at weekends.'],
  ] as const) {
    documents.set(folder, [
      storeDocument(
        world,
        folder,
        name,
        createPdf(name.replace('.pdf', ''), [text]),
        daysFromToday(days, 18),
      ),
      ...(documents.get(folder) ?? []),
    ]);
  }
  return documents;
});

export const documentHandlers: Pick<Handlers<WebsiteMethods>, 'findSiteDocs' | 'deleteSiteDoc'> = {
  findSiteDocs: (_, { world, clubRecord }) => ({
    siteDocs: documentsOf(world).get(clubRecord.dravoVoucherId) ?? [],
  }),
  deleteSiteDoc: ({ id: named }, { world, clubRecord, rights }) => {
    const { dravoVoucherId } = clubRecord;
    refuseUnless(rights.canEditWebsite, 'Only webmasters can change the website');
    const all = documentsOf(world).get(dravoVoucherId) ?? [];
    const document = all.find(({ id }) => matchesId(named, id));
    refuseUnless(document, 'We can’t find this document');
    storageOf(world).remove(document.docSourceUrl.replace(/^\/storage\//, ''));
    removeFromPages(world, clubRecord, document);
    documentsOf(world).set(
      dravoVoucherId,
      all.filter((one) => one !== document),
    );
    return { id: document.id };
  },
};

export const documentPaths = (world: World): Paths => ({
  'POST /brivel/Websites/UploadFile': allowUpload(async ({ body, sessionIn }) => {
    const parts = await parseMultipartForm(body);
    const [file, folder] = [parts.get('file'), Number(parts.get('directoryFromId'))];
    const club = [...world.clubs.values()].find((one) => one.dravoVoucherId === folder);
    refuseUnless(club && canUploadFiles(sessionIn(club.club)), 'Only webmasters can change the website');
    refuseUnless(
      file instanceof Blob && file.size > 0 && file.size <= MAX_DOCUMENT_BYTES,
      'This isn’t a document',
    );
    const name = String(parts.get('customFileName') || 'document');
    const document = storeDocument(world, folder, name, Buffer.from(await file.arrayBuffer()), Date.now());
    documentsOf(world).set(folder, [document, ...(documentsOf(world).get(folder) ?? [])]);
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

/** Removes documents that were deleted while somebody was editing the page. */
export function removeDeletedDocuments(world: World, text: string): string {
  const shown = text.match(/\/storage\/websites\/\d+\/documents\/[^"]+/g) ?? [];
  return shown
    .filter((address) => !storageOf(world).find(address.replace(/^\/storage\//, '')))
    .reduce(removeDocument, text);
}

function removeDocument(text: string, docSourceUrl: string): string {
  if (!text.includes(docSourceUrl)) return text;
  // Pages may contain invalid blocks. These stay as they are, so that the document is still removed everywhere else.
  const withoutIt = (block: ContentBlock | null) => {
    if (block?.type !== 'DOCUMENTS' || !Array.isArray(block.blockData)) return [block];
    const isOther = (one: SiteDocument | null) => one?.docSourceUrl !== docSourceUrl;
    const blockData = block.blockData.filter(isOther);
    return blockData.length ? [{ ...block, blockData }] : [];
  };
  const layout: unknown = JSON.parse(text, (name, value: (ContentBlock | null)[]) =>
    name === 'blocks' && Array.isArray(value) ? value.flatMap(withoutIt) : value,
  );
  return JSON.stringify(layout);
}

function storeDocument(
  world: World,
  folder: number,
  name: string,
  content: Buffer,
  dateUploaded: number,
): SiteDocument {
  const fileName = cleanFileName(name);
  const id = world.nextId('siteDocument');
  const extension = /\.(\w+)$/.exec(fileName)?.[1]?.toLowerCase() ?? '';
  const [type, mimeType] = documentTypes[extension] ?? ['OTHER', 'application/octet-stream'];
  const path = `websites/${folder}/documents/${id}-${crypto.randomUUID()}/${fileName}`;
  storageOf(world).save(path, mimeType, content);
  return { id, type, fileName, sizeBytes: content.length, dateUploaded, docSourceUrl: `/storage/${path}` };
}
