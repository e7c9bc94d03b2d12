import { ensurePackages, run } from './setup.mjs'

ensurePackages()
run('npm', ['run', 'dev'])
