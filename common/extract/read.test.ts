import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { deflateRawSync } from 'node:zlib'
import { expect, test, vi } from 'vitest'
import { translationRows } from '../../tools/build/words'
import { REASONS, shortened } from './document'
import { readDocument } from './read'

const folder = join(import.meta.dirname, 'fixtures')

const read = (name: string, bytes: Uint8Array<ArrayBuffer> | string, language = 'pt-BR') =>
  readDocument(new File([bytes], name), {
    language,
    characterMaps: join(import.meta.dirname, '../../node_modules/pdfjs-dist/cmaps/'),
  })

const fixture = (name: string) => new Uint8Array(readFileSync(join(folder, name)))

/** The files were made with LibreOffice, Chromium, openpyxl and pdftk. The expected text of each is beside it. */
test.each(readdirSync(folder).filter(name => !name.endsWith('.txt')))('reads %s, or says why it can’t', async name => {
  const { text, category, reason } = await read(name, fixture(name))
  await expect(`${category}${reason ? ` · ${reason}` : ''}\n\n${text ?? ''}\n`).toMatchFileSnapshot(
    join(folder, `${name}.txt`),
  )
})

/** Makes a ZIP file of these parts. */
const pack = (parts: Record<string, string | Buffer>) => {
  const files: Buffer[] = []
  const directory: Buffer[] = []
  let at = 0
  for (const [name, content] of Object.entries(parts)) {
    const data = deflateRawSync(content)
    const fields = Buffer.alloc(26)
    fields.writeUInt16LE(8, 4)
    fields.writeUInt32LE(data.length, 14)
    fields.writeUInt16LE(name.length, 22)
    const entry = Buffer.alloc(16)
    entry.writeUInt32LE(at, 12)
    directory.push(Buffer.from('PK\x01\x02\0\0'), fields, entry.subarray(2), Buffer.from(name))
    files.push(Buffer.from('PK\x03\x04'), fields, Buffer.from(name), data)
    at += 30 + name.length + data.length
  }
  const end = Buffer.alloc(22)
  end.write('PK\x05\x06', 'latin1')
  end.writeUInt32LE(at, 16)
  return new Uint8Array(Buffer.concat([...files, ...directory, end]))
}

const workbook = (rows: string, strings = '', styles = '') =>
  pack({
    'xl/workbook.xml': '<workbook><sheets><sheet name="Plan" r:id="a"/></sheets></workbook>',
    'xl/_rels/workbook.xml.rels': '<r><Relationship Id="a" Target="worksheets/sheet1.xml"/></r>',
    'xl/worksheets/sheet1.xml': `<worksheet><sheetData>${rows}</sheetData></worksheet>`,
    'xl/sharedStrings.xml': `<sst>${strings}</sst>`,
    'xl/styles.xml': `<styleSheet>${styles}</styleSheet>`,
  })

const paragraphs = (text: string) => pack({ 'word/document.xml': `<w:document><w:body>${text}</w:body></w:document>` })

const pdfPage = (...contents: string[]) => `%PDF-1.4
1 0 obj<</Pages 2 0 R>>endobj
2 0 obj<</Kids[${contents.map((_, at) => `1${at} 0 R`).join(' ')}]/Count ${contents.length}>>endobj
3 0 obj<</Subtype/Type1/BaseFont/Helvetica>>endobj
${contents
  .map(
    (
      content,
      at,
    ) => `1${at} 0 obj<</Type/Page/MediaBox[0 0 400 200]/Contents 2${at} 0 R/Resources<</Font<</F 3 0 R>>>>>>endobj
2${at} 0 obj<<>>stream
${content}
endstream endobj`,
  )
  .join('\n')}
trailer<</Root 1 0 R>>`

/** Numbered clauses: a chapter doesn't start them anew, below "I" stands "1.1", and one style takes its number from another. */
const clauses = () => {
  const level = (at: number, kind: string, text: string, more = '') =>
    `<w:lvl w:ilvl="${at}"><w:start w:val="1"/><w:numFmt w:val="${kind}"/>${more}<w:lvlText w:val="${text}"/></w:lvl>`
  const place = (list: number, depth: number) =>
    `<w:numPr><w:ilvl w:val="${depth}"/><w:numId w:val="${list}"/></w:numPr>`
  const clause = (properties: string) => `<w:p><w:pPr>${properties}</w:pPr><w:r><w:t>x</w:t></w:r></w:p>`
  const inList = (list: number, ...depths: number[]) => depths.map(depth => clause(place(list, depth))).join('')
  const inStyle = (...ids: string[]) => ids.map(id => clause(`<w:pStyle w:val="${id}"/>`)).join('')
  return pack({
    'word/document.xml': `<w:document>${inList(1, 0, 1, 1, 0, 1, 2)}${inStyle('T', 'C', 'T')}${inList(3, 1)}</w:document>`,
    'word/styles.xml': `<w:styles><w:style w:styleId="C"><w:basedOn w:val="T"/></w:style><w:style w:styleId="T">${place(2, 1)}</w:style></w:styles>`,
    'word/numbering.xml': `<w:numbering>
      <w:abstractNum w:abstractNumId="1">${level(0, 'upperRoman', 'Capítulo %1')}${level(1, 'decimal', 'Cláusula %2', '<w:lvlRestart w:val="0"/>')}${level(2, 'decimal', '%2.%3')}</w:abstractNum>
      <w:abstractNum w:abstractNumId="2"><w:styleLink w:val="L"/>${level(0, 'upperRoman', '%1')}${level(1, 'decimal', '%1.%2', '<w:isLgl/>')}</w:abstractNum>
      <w:abstractNum w:abstractNumId="3"><w:numStyleLink w:val="L"/></w:abstractNum>
      ${[1, 2, 3].map(id => `<w:num w:numId="${id}"><w:abstractNumId w:val="${id}"/></w:num>`).join('')}</w:numbering>`,
  })
}

const utf16 = (text: string) => new Uint8Array(Buffer.from(text, 'utf16le'))
const latin1 = (text: string) => new Uint8Array(Buffer.from(text, 'latin1'))

test.each<[string, string, string | Uint8Array<ArrayBuffer>, string]>([
  [
    'quotes, semicolons and Latin-1',
    'a.csv',
    latin1('Dia;Valor;Obs\r\n1;"1,5";"a\r\nção"\r\n2;3;15" de tela\r\n'),
    '[CSV — 3 linhas, 3 colunas]',
  ],
  [
    'UTF-16',
    'a.csv',
    utf16('nome,cidade\nZoë,Itu'),
    '[CSV — 2 linhas, 2 colunas]\nCabeçalho: nome,cidade\n\nnome,cidade\nZoë,Itu',
  ],
  ['signs of old programs', 'a.txt', latin1('\x93Preço\x94 \x80 10'), '“Preço” € 10'],
  ['amounts of old programs', 'a.txt', latin1('£10, 2º'), '£10, 2º'],
  ['Cyrillic letters of old programs', 'a.txt', latin1('Ïðèâåò, ìèð'), 'Привет, мир'],
  ['a Cyrillic word that could be Chinese', 'a.srt', latin1('Ïðèâåò!'), 'Привет!'],
  ['a broken Chinese character', 'a.srt', latin1(`${'ÐÕÃû³ÇÊÐ'.repeat(9)}\xd0`), '姓名城市'],
  ['a few accents of old programs', 'a.txt', latin1('\x93\xc0 s\xe9, \xe9 s\xf3\x94'), '“À sé, é só”'],
  [
    'lists of accents in old source code',
    'a.js',
    latin1('a = "áàãâéèêíìîóòõôúùûç"\nb = "aaaaeeeiiioooouuuc"'),
    'a = "áàãâé',
  ],
  ['a glossary of old programs', 'a.csv', latin1('agreement,ºÏÍ¬\nforce majeure,²»¿É¿¹Á¦'), 'force majeure,不可抗力'],
  ['Chinese signs of old programs', 'a.csv', latin1('ÐÕÃû,³ÇÊÐ\nZoe,±±¾©'), '姓名,城市\nZoe,北京'],
  ['a stray byte in UTF-8', 'a.txt', new Uint8Array([...Buffer.from('ação é'), 0xe7]), 'ação é\ufffd'],
  [
    'long numbers and escaped letters',
    'a.json',
    '{"id":12345678901234567890,"n":"Jo\\u00e3o"}',
    '{\n  "id": 12345678901234567890,\n  "n": "João"\n}',
  ],
  ['broken JSON', 'a.json', '[1, 2', '[1, 2'],
  [
    'entities and CDATA',
    'a.xml',
    '<a x="1"><b>1 &lt; 2</b><c/><![CDATA[ <d> ]]></a>',
    '<a [x="1"]>\n  <b>\n1 < 2\n  <c>\n<d>',
  ],
  [
    'entities that an XML file declares itself',
    'a.xml',
    `<!DOCTYPE a [<!ENTITY n "Ana"><!ENTITY q '<b>&n; &amp; Bia</b>'><!ENTITY f SYSTEM "file:///etc/hosts">]>\n<a>&q;&f;</a>`,
    '<a>\n  <b>\nAna & Bia\n&f;',
  ],
  ['broken XML', 'a.xml', '<a>texto', '<a>texto'],
  [
    'what shows of a page',
    'a.html',
    '<title>x</title><p>Caf&eacute;\n com <b>le</b>ite</p><script>"</p>"</script><ul><li>um<li><mml:math>dois</mml:math></ul>',
    '[HTML — a.html]\n\nCafé com leite\n\num\ndois',
  ],
  [
    'raised digits of a page, but no other raised text',
    'a.html',
    '<p>3 × 10<sup>6</sup> em 5 m<sup>2</sup>, no 1<sup>o</sup> lote<sup>&#91;3&#93;</sup></p>',
    '3 × 10⁶ em 5 m², no 1o lote[3]',
  ],
  [
    'the cells of a page below the names of their columns, also beside merged ones',
    'a.html',
    '<table><tr><th rowspan="2">Loja<th colspan=2>2025<th>2026<tr><th>Jan<th>Fev<th>Jan<tr><td rowspan=2>Sul<td>1<td>2<td>3<tr><td>4<td><td>6<tr><td colspan=3>Total<td>9</table>',
    '| Loja | 2025 | | 2026\n| | Jan | Fev | Jan\n| Sul | 1 | 2 | 3\n| | 4 | | 6\n| Total | | | 9',
  ],
  [
    'the cells below a heading that spans more rows than there are headings',
    'a.html',
    '<table><thead><tr><th rowspan=2>Loja<th>2025<tbody><tr><td>Sul<td>1</table>',
    '| Loja | 2025\n| Sul | 1',
  ],
  [
    'struck amounts of a page as such',
    'a.html',
    '<p>De <s>R$ <b>100</b> </s>R$ 80; <del>5</del><ins>6</ins> dias<del> </del></p>',
    'De ~~R$ 100~~ R$ 80; ~~5~~6 dias',
  ],
  [
    'raised digits of a document',
    'a.docx',
    paragraphs(
      '<w:p><w:r><w:t>10</w:t></w:r><w:r><w:rPr><w:vertAlign w:val="superscript"/></w:rPr><w:t>−3</w:t></w:r><w:r><w:rPr><w:rPrChange><w:rPr><w:vertAlign w:val="superscript"/></w:rPr></w:rPrChange></w:rPr><w:t>7</w:t></w:r><m:sSup><m:e><m:r><m:t>10</m:t></m:r></m:e><m:sup><m:r><m:t>6</m:t></m:r></m:sup></m:sSup><w:r><w:t>8</w:t></w:r><w:r><w:rPr><w:position w:val="8"/><w:sz w:val="19"/></w:rPr><w:t>2</w:t></w:r><w:r><w:rPr><w:position w:val="6"/><w:sz w:val="22"/></w:rPr><w:t>5</w:t></w:r></w:p>',
    ),
    '10⁻³710⁶8²5',
  ],
  [
    'the numbers of clauses as Word shows them',
    'a.docx',
    clauses(),
    `Capítulo I x
  Cláusula 1 x
  Cláusula 2 x
Capítulo II x
  Cláusula 3 x
    3.1 x
  1.1 x
  1.2 x
  1.3 x
  1.4 x`,
  ],
  [
    'struck amounts as such',
    'a.docx',
    paragraphs(
      '<w:p><w:r><w:rPr><w:strike/><w:dstrike w:val="0"/></w:rPr><w:t>R$ 10</w:t></w:r><w:r><w:rPr><w:strike/></w:rPr><w:t>.000 </w:t></w:r><w:r><w:rPr><w:strike w:val="0"/></w:rPr><w:t>R$ 12.000 ~~~~</w:t></w:r></w:p>',
    ),
    '~~R$ 10.000~~ R$ 12.000 ~~~~',
  ],
  [
    'lines of neighbouring columns that are not quite side by side, also beside a heading',
    'a.pdf',
    pdfPage(`BT /F 10 Tf 20 150 Td (Ligar antes.) Tj 180 -4.8 Td (Anotar a hora.) Tj ET
BT /F 8 Tf 20 100 Td (Chegar cedo.) Tj 0 -10 Td (Levar a chave.) Tj 0 -10 Td (Trancar.) Tj
/F 12 Tf 180 14.2 Td (Avisos) Tj ET`),
    'Ligar antes.\nAnotar a hora.\nChegar cedo.\n### Levar a chave.   Avisos\nTrancar.',
  ],
  [
    'a column to its last line, which is beside a footnote that begins with a number',
    'a.pdf',
    pdfPage(`BT /F 10 Tf 12 TL 20 160 Td (A chuva foi pouca em todo o vale) Tj T* (e o rio ficou seco de maio a julho) Tj
T* (por causa do vento que veio do sul) Tj T* (e levou as nuvens para longe, rumo) Tj T* (ao mar, como nos anos anteriores.) Tj
200 48 Td (A pesca parou nas vilas da costa) Tj T* (e os barcos foram levados para o cais) Tj
T* (onde ficaram presos por seis meses) Tj T* (sem que o dono pudesse usar um deles.) Tj
/F 6 Tf 10 -9.2 Td (1) Tj /F 8 Tf 3.4 -2.8 Td (45 barcos em 1998.) Tj ET`),
    'rumo\nao mar, como nos anos anteriores.\nA pesca parou nas vilas da costa\ne os barcos foram levados para o cais\nonde ficaram presos por seis meses\nsem que o dono pudesse usar um deles.\n¹45 barcos em 1998.',
  ],
  [
    'each column as a whole, also below a gap where the lines of the right one are indented',
    'a.pdf',
    pdfPage(`BT /F 10 Tf 12 TL 20 180 Td (A chuva foi pouca em todo o vale) Tj T* (e o rio ficou seco de maio a julho) Tj
T* (por causa do vento que veio do sul) Tj T* (e levou as nuvens para longe, rumo) Tj
0 -26 Td (ao mar, como nos anos anteriores e) Tj T* (como dizem os mais velhos da vila, e) Tj
T* (como se lia nos jornais daquele ano) Tj T* (em que o trem ainda passava por ali.) Tj
200 98 Td (A pesca parou nas vilas da costa) Tj T* (e os barcos foram levados para o cais) Tj
T* (onde ficaram presos por seis meses) Tj T* (sem que o dono pudesse usar um deles:) Tj
14 -26 Td (A maré não volta para quem dorme,) Tj T* (e quem dorme não vai com a maré,) Tj
T* (diz o povo que vive perto do mar e) Tj T* (que dele tira o peixe de cada dia.) Tj ET`),
    'rumo\nao mar, como nos anos anteriores e\ncomo dizem os mais velhos da vila, e\ncomo se lia nos jornais daquele ano\nem que o trem ainda passava por ali.\nA pesca parou',
  ],
  [
    'the columns below a table that spans both',
    'a.pdf',
    pdfPage(`BT /F 10 Tf 12 TL 150 190 Td (2010 2245 2190 2148) Tj T* (1870 1902 1944 1907) Tj T* (2130 2387 2301 2273) Tj T* (1985 2199 2075 2086) Tj
-130 -30 Td (A chuva foi pouca em todo o vale) Tj T* (e o rio ficou seco de maio a julho) Tj
T* (por causa do vento que veio do sul) Tj T* (e levou as nuvens para longe, rumo) Tj T* (ao mar, como nos anos anteriores.) Tj
200 48 Td (A pesca parou nas vilas da costa) Tj T* (e os barcos foram levados para o cais) Tj
T* (onde ficaram presos por seis meses) Tj T* (sem que o dono pudesse usar um deles) Tj T* (para levar o peixe ao outro lado.) Tj ET`),
    'rumo\nao mar, como nos anos anteriores.\nA pesca parou nas vilas da costa\ne os barcos',
  ],
  [
    'the rows of a table whose cells are as long as lines of text',
    'a.pdf',
    pdfPage(`BT /F 10 Tf 20 180 Td (Em junho a vila fez uma lista do que podia dar errado na festa e do que fazer.) Tj
0 -22 Td (A chuva cai o dia todo) Tj 200 0 Td (Levar a festa para o galpão) Tj -200 -14 Td (O trio chega muito tarde) Tj 200 0 Td (Pedir ao coro que cante antes) Tj
-200 -14 Td (A luz cai em toda a vila) Tj 200 0 Td (Usar as velas que são da igreja) Tj -200 -14 Td (O pão acaba antes das dez) Tj 200 0 Td (Assar mais dois sacos de trigo) Tj ET`),
    'O trio chega muito tarde   Pedir ao coro que cante antes\nA luz',
  ],
  [
    'a fraction with a small numerator',
    'a.pdf',
    pdfPage(
      'BT /F 12 Tf 20 100 Td (Use ) Tj /F 8 Tf 4 Ts (1) Tj /F 12 Tf 0 Ts (/) Tj /F 8 Tf -1 Ts (2) Tj /F 12 Tf 0 Ts ( copo) Tj ET',
    ),
    'Use 1/2 copo',
  ],
  [
    'an amount of a table apart from a number in the cell beside it, which has two lines',
    'a.pdf',
    pdfPage('BT /F 10 Tf 20 100 Td (500 ) Tj 19.46 6 Td (12 meses) Tj 0 -12 Td (sem juros) Tj ET'),
    '500   12 meses sem juros',
  ],
  [
    'an exponent in a table’s cell, beside one with two lines',
    'a.pdf',
    pdfPage(
      'BT /F 10 Tf 20 100 Td (10) Tj /F 6 Tf 11.2 4 Td (6) Tj /F 10 Tf 40 2 Td (12 meses) Tj 0 -12 Td (sem juros) Tj ET',
    ),
    '10⁶   12 meses sem juros',
  ],
  [
    'the amounts of a statement below "paid" or "received", whichever is empty, also on its next page',
    'a.pdf',
    pdfPage(
      `BT /F 10 Tf 20 160 Td (Dia) Tj 50 0 Td (Texto) Tj 100 0 Td (Pago) Tj 60 0 Td (Recebido) Tj 80 0 Td (Saldo) Tj ET
BT /F 10 Tf 20 145 Td (1/3) Tj 50 0 Td (Ana) Tj 160 0 Td (500,00) Tj 80 0 Td (900,00) Tj ET
BT /F 10 Tf 20 130 Td (2/3) Tj 50 0 Td (Luz) Tj 100 0 Td (200,00) Tj 140 0 Td (700,00) Tj ET`,
      'BT /F 10 Tf 20 160 Td (3/3) Tj 50 0 Td (Rui) Tj 160 0 Td (50,00) Tj 80 0 Td (750,00) Tj ET',
    ),
    'Dia | Texto | Pago | Recebido | Saldo\n1/3 | Ana |  | 500,00 | 900,00\n2/3 | Luz | 200,00 |  | 700,00\n\n=== Página 2 ===\n3/3 | Rui |  | 50,00 | 750,00',
  ],
  [
    'no column into amounts that stand apart from the names above',
    'a.pdf',
    pdfPage(`BT /F 10 Tf 20 160 Td (Dia) Tj 50 0 Td (Texto) Tj 60 0 Td (Pago) Tj 70 0 Td (Recebido) Tj 80 0 Td (Saldo) Tj ET
BT /F 10 Tf 20 145 Td (1/3) Tj 50 0 Td (Ana) Tj 177 0 Td (5,00) Tj 73 0 Td (9,00) Tj ET
BT /F 10 Tf 20 130 Td (2/3) Tj 50 0 Td (Rui) Tj 250 0 Td (9,00) Tj ET`),
    '1/3   Ana   5,00   9,00\n2/3   Rui   9,00',
  ],
  [
    'the lines of a form as they stand, also below one with more fields',
    'a.pdf',
    pdfPage(`BT /F 10 Tf 20 160 Td (Ana Lima) Tj 130 0 Td (Belo Horizonte) Tj 130 0 Td (31 9999) Tj ET
BT /F 10 Tf 20 145 Td (Analista) Tj 260 0 Td (2020) Tj ET
BT /F 10 Tf 20 130 Td (Monitora) Tj 260 0 Td (2018) Tj ET`),
    'Ana Lima   Belo Horizonte   31 9999\nAnalista   2020\nMonitora   2018',
  ],
  [
    'ticked boxes of a form',
    'a.docx',
    paragraphs(
      [
        '<w:sym w:font="Wingdings" w:char="F0FE"/>',
        '<w:sym w:font="Wingdings" w:char="F0A8"/>',
        '<w:checkBox><w:default w:val="0"/><w:checked/></w:checkBox>',
        '<w:checkBox><w:default w:val="1"/><w:checked w:val="0"/></w:checkBox>',
        '<w:checkBox><w:default w:val="1"/></w:checkBox>',
      ]
        .map(box => `<w:p><w:r>${box}<w:t> Sim</w:t></w:r></w:p>`)
        .join(''),
    ),
    '☑ Sim\n\n☐ Sim\n\n☒ Sim\n\n☐ Sim\n\n☒ Sim',
  ],
  ['a page that shows nothing', 'a.html', '<script>1</script>', '[HTML — a.html] (sem texto legível)'],
  [
    'empty cells, pieces of text, a formula without a result',
    'a.xlsx',
    workbook(
      '<row r="2"><c r="A2" s="1"/><c r="B2" t="s"><v>1</v></c><c r="D2"><f>A1+1</f></c></row><row r="9"><c r="A9"><v>0.1</v></c></row>',
      '<si><t>não</t></si><si><r><t>si</t></r><r><t>m</t></r><rPh><t>x</t></rPh></si>',
    ),
    '=== Aba Plan ===\n\n | sim | =A1+1\n0,1',
  ],
  [
    'losses that a workbook tells only by their color',
    'a.xlsx',
    workbook(
      '<row><c s="1"><v>-1234.5</v></c><c s="1"><v>1234.5</v></c><c s="1"><v>-0.001</v></c><c s="2"><v>-7</v></c></row>',
      '',
      '<numFmt numFmtId="170" formatCode="&quot;R$&quot; #,##0.00_);[Red]&quot;R$&quot; #,##0.00"/><numFmt numFmtId="171" formatCode="0 &quot;C&quot;;[Red]0 &quot;D&quot;"/><cellXfs><xf/><xf numFmtId="170"/><xf numFmtId="171"/></cellXfs>',
    ),
    '\n-R$ 1.234,50 | R$ 1.234,50 | R$ 0,00 | 7 D',
  ],
  [
    'cells that are struck out as such',
    'a.xlsx',
    workbook(
      '<row><c t="s" s="1"><v>0</v></c><c s="1"><v>900</v></c><c s="2"><v>800</v></c><c s="3"><v>700</v></c></row>',
      '<si><t>Cabo</t></si>',
      '<fonts><font/><font><strike/></font><font><strike val="0"/></font></fonts><cellXfs><xf/><xf fontId="1"/><xf fontId="2"/><xf/></cellXfs><dxfs><dxf><font><strike/></font></dxf></dxfs>',
    ),
    '\n~~Cabo~~ | ~~900~~ | 800 | 700',
  ],
  [
    'a row below hundreds of thousands of empty, formatted ones',
    'a.xlsx',
    workbook(
      `<row r="1"><c r="A1"><v>1</v></c></row>${'<row r="2" s="1"><c r="A2" s="1"/></row><row r="3"/>'.repeat(400_000)}<row r="900000"><c r="A900000"><v>7</v></c></row>`,
    ),
    '=== Aba Plan ===\n\n1\n7',
  ],
])('reads %s', async (_, name, bytes, text) => {
  expect((await read(name, bytes)).text).toContain(text)
})

test.each<[string, string | Uint8Array<ArrayBuffer>, keyof typeof REASONS]>([
  ['vazio.pdf', '', 'empty'],
  ['cortado.docx', fixture('contrato.docx').slice(0, 3000), 'damaged'],
  ['cortado.pdf', fixture('artigo.pdf').slice(0, 9000), 'damaged'],
  ['foto.txt', new Uint8Array([0x89, 0x50, 0x4e, 0x47, 13, 10, 26, 10, 0, 0, 0, 13]), 'noText'],
  ['slides.pptx', pack({ 'ppt/presentation.xml': '' }), 'slides'],
  ['bomba.docx', pack({ 'word/document.xml': Buffer.alloc(100_000_000, 'a') }), 'unpacksHuge'],
  ['funda.docx', paragraphs('<w:tbl>'.repeat(100_000)), 'damaged'],
])('%s: returns no text, but the reason', async (name, bytes, reason) => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  expect(await read(name, bytes)).toMatchObject({ text: null, reason: REASONS[reason] })
})

test('a scan isn’t taken for a read document because of the few words that its app wrote on each page, nor copies for a scan', async () => {
  const page = 'BT /F 8 Tf 20 10 Td (Digitalizado com o aplicativo) Tj ET'
  const { text, reason } = await read('a.pdf', pdfPage(page, page, page))
  expect(text).toContain('=== Página 3 ===\n(sem texto: imagem ou página em branco)')
  expect(reason).toBe(REASONS.mostlyPictures)
  const copy =
    'BT /F 8 Tf 9 TL 20 90 Td (Recibo 7) Tj T* (Recebi 90 reais de Ana.) Tj T* (Itu, 3 de maio.) Tj T* (Rui) Tj ET'
  const copies = await read('a.pdf', pdfPage(copy, copy, copy))
  expect(copies.text).not.toContain('sem texto')
  expect(copies.reason).toBeUndefined()
})

test('tells the model and people what was left out', async () => {
  const row = '<row><c><v>1</v></c></row>'
  const cases = [
    await read('a.csv', 'a;b\n'.repeat(10_000)),
    await read('a.json', JSON.stringify(Array(20_000).fill(7))),
    await read('a.xlsx', workbook(`<dimension ref="A1:A6000"/>${row.repeat(6000)}`)),
  ]
  expect(cases.map(({ text }) => text!.split('\n').at(-1))).toEqual([
    '[... 6.250 de 10.000 linhas omitidas]',
    '[... 80.002 de 100.002 caracteres omitidos]',
    '[... 1.000 de 6.000 linhas omitidas]',
  ])
  for (const { reason } of cases) expect(reason).toBe(REASONS.partial)
  // A text that was cut twice still has the note about skipped pages.
  const long = `[PDF — 150 página(s)]${'.'.repeat(5000)}\n\n[... 50 páginas omitidas]`
  const twice = shortened(shortened(long, 3000).text, 1000, long.length).text
  expect(twice).toMatch(
    /^\[PDF.*\.\n\[\.\.\. 4\.\d+ de 5\.\d+ caracteres omitidos\]\n\n\[\.\.\. 50 páginas omitidas\]$/,
  )
})

test.each([
  ['en-US', '1.234 | € 1,234 | 03/02/2026'],
  ['es-419', '1,234 | € 1.234 | 02/03/2026'],
])('all numbers of a workbook have the separators of %s, whatever their currency', async (language, row) => {
  const cells = '<row><c><v>1.234</v></c><c s="1"><v>1234</v></c><c s="2"><v>46083</v></c></row>'
  const styles =
    '<numFmt numFmtId="170" formatCode="[$€-407] #,##0"/><numFmt numFmtId="171"/><cellXfs><xf/><xf numFmtId="170"/><xf numFmtId="14"/></cellXfs>'
  expect((await read('a.xlsx', workbook(cells, '', styles), language)).text).toContain(row)
})

test('nested XML entities do not fill the memory', async () => {
  const layers = Array.from({ length: 12 }, (_, at) => `<!ENTITY e${at + 1} "${`&e${at};`.repeat(10)}">`)
  const bomb = `<!DOCTYPE a [<!ENTITY e0 "ha">${layers.join('')}]><a>&e12;</a>`
  expect((await read('a.xml', bomb)).text).toBe('<a>\n&e12;')
})

test('a sheet of unfinished rows is read quickly', async () => {
  expect((await read('a.xlsx', workbook('<row '.repeat(60_000)))).text).toContain('a.xlsx')
})

test('a cell with a million blanks is read quickly', async () => {
  const blanks = ' '.repeat(1_000_000)
  const cell = `<w:tbl><w:tr><w:tc><w:p><w:r><w:t xml:space="preserve">a${blanks}b</w:t></w:r></w:p></w:tc></w:tr></w:tbl>`
  expect((await read('a.docx', paragraphs(cell))).text).toBe(`a${blanks}b`)
})

test('reads a document by its content if its name is wrong', async () => {
  expect(await read('contrato.pdf', fixture('contrato.docx'))).toMatchObject({
    category: 'docx',
    reason: REASONS.misnamed,
    text: expect.stringContaining('guarda-vidas'),
  })
})

test('each reason is translated', () => {
  const known = new Set(translationRows().map(({ pt }) => pt))
  expect(Object.values(REASONS).filter(reason => !known.has(reason))).toEqual([])
})
