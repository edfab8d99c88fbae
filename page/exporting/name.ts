/** The thread's title as a name that every file system takes. */
export const vxExportNomeArquivo = (title: string) =>
  `${(title.trim() || 'thread').replace(/[\\/:*?"<>|]/g, '').replace(/\s+/g, '_') || 'thread'}.html`
