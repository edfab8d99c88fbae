/** Makes a file name from a thread's title that every file system accepts. */
export const vxExportNomeArquivo = (title: string) =>
  `${(title.trim() || 'thread').replace(/[\\/:*?"<>|]/g, '').replace(/\s+/g, '_') || 'thread'}.html`
