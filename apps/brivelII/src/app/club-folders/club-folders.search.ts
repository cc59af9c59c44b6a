import type { SearchEntry } from '@app/area-search';

export default [
  {
    name: 'documents',
    title: 'search.documents',
    icon: 'folder-outline',
    opens: { funcName: 'clubDocuments' },
    isAvailable: ({ club, rights }) => !!club.clientSettings?.customise?.clubDocuments || rights.clubAdmin,
    words: `
      bylaws,
      code of conduct, team handbook,
      background check,
      files, folders, drills, rules of the club, policy, constitution, minutes of the meeting,
      upload a document, folder only for coaches, lock a folder, shared drive, pdf, policies,
      private folder, folder for trainers, safeguarding policy, session plans, club rules, store files,
      committee papers, insurance, insurance certificate, DBS check, criminal record check,
      seguro, póliza, certificado de delitos sexuales, antecedentes penales,
      archivos, carpetas, ejercicios, normas, estatutos, actas, subir un documento,
      carpeta solo para entrenadores, políticas, carpeta privada, carpeta para entrenadores, reglamento,
      guardar archivos,
      upload papers, minutes, subir papeles, acta de la reunión,
      folder for the board, agenda for the meeting, where are last year’s minutes, share the rules,
      send the rules to new parents, health and safety, risk assessment, contract with the council,
      template for a letter, club handbook, price list as a file, dónde guardo las actas,
      normas para los padres, contrato con el ayuntamiento, plantilla, manual del club, orden del día,
      documents, rules, bylaws, forms, upload file, folder, treasurer’s report, report for the meeting,
      contract, handbook, documentos, carpeta, subir archivo, informe del tesorero, contrato,
      plan de seguridad, compartir un word, protocolo,
      reglas del club
    `,
  },
] satisfies SearchEntry[];
