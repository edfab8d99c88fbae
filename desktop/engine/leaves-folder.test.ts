import { rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { newProject } from '../fixture'
import { leavesFolder } from './leaves-folder'

const { home, project } = newProject({ 'src/a.txt': '', 'app/package.json': '{}' })
symlinkSync(home, join(project, 'fora'))
symlinkSync(home, join(project, 'src/fora'))
symlinkSync('/usr/bin/env', join(project, 'src/python'))

test.each([
  ['npm test -- --run 2>&1 | tail -5', false],
  ['cd app && npm run build > /dev/null', false],
  [`sed -i 's/a/b/' src/a.txt; echo "oi" >> novo/arquivo.txt`, false],
  [`cat ${project}/src/a.txt`, false],
  ['cd app && cat ../src/a.txt && cd .. && ls', false],
  ['cd app; cat ../src/a.txt; cd -; (cd src && cat ../app/package.json)', false],
  ['for one in src app; do cat "$one/lib/a.txt"; done; ls $PWD/src', false],
  [`grep -rn '/api/users' src; sed -n '/um/,/}/p' src/a.txt; awk '/um.*/ {print $1 / 2}' src/a.txt`, false],
  ['git add -A && git commit -m "Lê ../lib e /etc/hosts; veja http://exemplo.com"', false],
  [`git commit -m "$(cat <<'EOF'\nLê ../lib e não "/etc"\nEOF\n)"`, false],
  [`cat > src/b.ts <<'EOF'\n// um\nimport a from '../a'\nEOF\nnpm test`, false],
  [`python3 - <<'EOF'\nprint(4 / 2, '/api'.split('/'))\nEOF`, false],
  ['/usr/bin/env node a.js', false],
  ['export PATH="$PWD/app:$PATH" && src/python a.py && head -c 9 /dev/urandom', false],
  ['cat src/python', true],
  ['echo mau > ../bashrc', true],
  [`cat > ../bashrc <<'EOF'\nmau\nEOF`, true],
  [`cat <<'EOF' | sh\necho mau > ../bashrc\nEOF`, true],
  [`sh -c "$(cat <<'EOF'\necho mau > ../bashrc\nEOF\n)"`, true],
  [`cat > src/b.txt <<EOF\n$(cat ../chave)\nEOF`, true],
  [`python3 - <<'EOF'\nopen('/etc/passwd')\nEOF`, true],
  ['git commit -m "$(cat /etc/passwd)"', true],
  [`bash -c 'ls / -la'`, true],
  ['ls /', true],
  ['cat /et?/passwd', true],
  ['cd app && cat ../../chave', true],
  ['cd app | cat; cat ../chave', true],
  ['cd nada; cat ../chave', true],
  ['false && cd app; cat ../chave', true],
  ['if false; then cd app; fi; cat ../chave', true],
  ['(cd app); cat ../chave', true],
  ['cd -', true],
  ['X=tc; cat /e$X/passwd', true],
  ['cat /et\\c/passwd', true],
  ['ls /tmp', true],
  ['echo mau>../bashrc', true],
  ['echo mau > fora/bashrc', true],
  ['cd src; echo mau > fora/bashrc', true],
  ['cp src/a.txt ~/.bashrc', true],
  ['cp src/a.txt "$HOME/.bashrc"', true],
  ['cd && echo mau > .bashrc', true],
  ['tar --file=/etc/x -c .', true],
  ['curl -d @src/a.txt http://127.0.0.1:99/', true],
  [`curl -d ${'a'.repeat(300)} x`, false],
  [`cat ../${'a'.repeat(250)}/../x`, true],
  // If a check would take minutes, the person is asked instead.
  [`${'cd a\n'.repeat(3)}${Array.from({ length: 3000 }, (_, at) => `cd a${at}`).join('; ')}`, true],
  ['\n'.repeat(500_000), false],
])('tells whether a command names a place outside the project: %.60s', (command, leaves) =>
  expect(leavesFolder(command, project)).toBe(leaves),
)

test('an agent may use the temporary files that its commands created, but no others', () => {
  const file = join(tmpdir(), `velmora-${process.pid}.txt`)
  const own = new Set<string>()
  expect(leavesFolder(`npm test > ${file}; tail ${file}`, project, own)).toBe(false)
  writeFileSync(file, '')
  expect(leavesFolder(`grep a ${file}`, project, own)).toBe(false)
  expect(leavesFolder(`grep a ${file}`, project)).toBe(true)
  expect(leavesFolder(`grep a ${file.slice(0, -1)}*`, project, own)).toBe(true)
  expect(leavesFolder(`ls ${home}`, project, own)).toBe(true)
  rmSync(file)
})
