/*
 * Describes docker, podman and kubectl as nested data: a command has a description and may have
 * options, kinds for its plain words and, under subcommands, further specs of the same shape. The
 * objects are built once on import, from the inside out, so the shared options, PS and COMPOSE
 * must come before DOCKER, and DOCKER before the exported table; otherwise the import would throw.
 * COMMANDS then merges that table with those of the other groups. One constant can stand in
 * several subcommands, so a change to its text or spellings shows in each of them.
 */
import { type CommandSpec, type CommandSpecs, option, specMap, TEXT } from './spec.ts'

/**
 * Shared by the logs subcommands of docker, compose and kubectl. Nearby, -f also means --file,
 * --filter, --filename or --force, so it has to be listed per subcommand.
 */
const FOLLOW = option('-f --follow', 'Go on with new output')
/**
 * Used by docker's rm, rmi and system prune. The git and file tables have constants of the same
 * name with other texts.
 */
const FORCE = option('-f --force', 'Do it without asking')
/**
 * For docker logs and compose logs, as in docker logs -n 50 web. kubectl logs has its own --tail
 * without the short form, because -n means the namespace there.
 */
const TAIL = option('-n --tail', 'Show only the last lines', TEXT)
const ENV = option('-e --env', 'Set a variable', TEXT)
const USER = option('-u --user', 'Run as this user', TEXT)
/**
 * TEXT and not 'folder', since the path lies inside the container. The folder given to --volume of
 * docker run starts on the host.
 */
const WORKDIR = option('-w --workdir', 'Run in this folder', TEXT)
/**
 * The order matters: docker exec and docker run spread both entries, while kubectl exec takes
 * slice(0, 1), which is -i alone. Another option put first would change what kubectl exec lists.
 */
const INTERACTIVE = [option('-i --interactive', 'Keep its input open'), option('-t --tty', 'Give it a terminal')]
const DETACH = option('-d --detach', 'Run it in the background')

/**
 * Serves docker ps. compose ps has its own entry with just --all, so an option added here does not
 * reach it. In this list -f takes a value, unlike in FOLLOW and FORCE.
 */
const PS: CommandSpec = {
  description: 'List containers',
  options: [
    option('-a --all', 'Show stopped ones too'),
    option('-q --quiet', 'Show only their numbers'),
    option('-f --filter', 'Only those that fit', TEXT),
    option('--format', 'Print in this form', TEXT),
  ],
}

/**
 * Hangs below DOCKER, which makes a third level: docker, compose, up. The options listed directly
 * here belong before the subcommand, so in docker compose -f app.yml logs -f the first -f takes a
 * file and the second is FOLLOW, without a value. Merging the two levels would mix them up.
 */
const COMPOSE: CommandSpec = {
  description: 'Run the containers of a project',
  options: [
    option('-f --file', 'Read this project file', 'file'),
    option('-p --project-name', 'Use this project name', TEXT),
    option('--env-file', 'Read variables from this file', 'file'),
    option('--profile', 'Also start this profile', TEXT),
  ],
  subcommands: specMap({
    build: { description: 'Build the images', options: [option('--no-cache', 'Build everything anew')] },
    down: { description: 'Stop and remove it all', options: [option('-v --volumes', 'Remove its volumes too')] },
    exec: { description: 'Run a command in a service', options: [ENV, USER, WORKDIR] },
    logs: { description: 'Show the output', options: [FOLLOW, TAIL] },
    ps: { description: 'List its containers', options: [option('-a --all', 'Show stopped ones too')] },
    pull: { description: 'Get the images' },
    restart: { description: 'Restart the services' },
    stop: { description: 'Stop the services' },
    up: {
      description: 'Create and start it all',
      options: [DETACH, option('--build', 'Build the images first'), option('--force-recreate', 'Create all anew')],
    },
  }),
}

/**
 * In docker run alpine ls, args covers alpine as the image and rest covers ls as the command; in
 * cp a container comes first and files follow. Letters are reused, so options stay with their
 * subcommand: -t is --tag in build, --tty in exec and run, --timestamps in logs and --time in
 * stop, and of these just --tag and --time take a value.
 */
const DOCKER: CommandSpec = {
  description: 'Run containers',
  options: [
    option('-H --host', 'Talk to this server', TEXT),
    option('-l --log-level', 'How much to log', ['debug', 'info', 'warn', 'error', 'fatal']),
    option('-v --version', 'Show the version'),
  ],
  subcommands: specMap({
    build: {
      description: 'Build an image',
      args: 'folder',
      options: [
        option('-t --tag', 'Name the image', TEXT),
        option('-f --file', 'Read this build file', 'file'),
        option('--build-arg', 'Set a variable of the build', TEXT),
        option('--no-cache', 'Build everything anew'),
        option('--pull', 'Get a newer base image'),
      ],
    },
    compose: COMPOSE,
    cp: { description: 'Copy files into or out of a container', args: 'container', rest: 'file' },
    exec: {
      description: 'Run a command in a container',
      args: 'container',
      rest: 'command',
      options: [...INTERACTIVE, ENV, USER, WORKDIR, DETACH],
    },
    images: { description: 'List images', args: 'image', options: [option('-a --all', 'Show parts of others too')] },
    inspect: { description: 'Show all about a container', args: 'container' },
    kill: { description: 'Kill a container', args: 'container', options: [option('-s --signal', 'Signal', TEXT)] },
    logs: {
      description: 'Show the output of a container',
      args: 'container',
      options: [FOLLOW, TAIL, option('-t --timestamps', 'Show times'), option('--since', 'Only after this time', TEXT)],
    },
    ps: PS,
    pull: { description: 'Get an image', args: 'image' },
    push: { description: 'Send an image', args: 'image' },
    restart: { description: 'Restart a container', args: 'container' },
    rm: {
      description: 'Remove a container',
      args: 'container',
      options: [FORCE, option('-v --volumes', 'Remove its volumes too')],
    },
    rmi: { description: 'Remove an image', args: 'image', options: [FORCE] },
    run: {
      description: 'Run a command in a new container',
      args: 'image',
      rest: 'command',
      options: [
        ...INTERACTIVE,
        DETACH,
        ENV,
        USER,
        WORKDIR,
        option('--rm', 'Remove it when it ends'),
        option('--name', 'Name the container', TEXT),
        option('-p --publish', 'Make a port reachable', TEXT),
        option('-v --volume', 'Show it a folder', 'folder'),
        option('--network', 'Join this network', TEXT),
        option('--restart', 'When to start it again', ['no', 'on-failure', 'always', 'unless-stopped']),
      ],
    },
    start: { description: 'Start a stopped container', args: 'container' },
    stats: { description: 'Show what containers use', args: 'container' },
    stop: { description: 'Stop a container', args: 'container', options: [option('-t --time', 'Seconds', TEXT)] },
    system: {
      description: 'Look after the containers',
      subcommands: specMap({
        df: { description: 'Show how much space is taken' },
        prune: { description: 'Remove what nobody uses', options: [option('-a --all', 'All unused images'), FORCE] },
      }),
    },
    tag: { description: 'Give an image another name', args: 'image' },
  }),
}

/**
 * Fixed words for the first argument of get, describe, edit and delete. An array lists the choices
 * themselves, where a string such as 'image' names a kind of thing. In kubectl get pods web, pods
 * comes from here and web falls under rest. top has its own shorter list.
 */
const KINDS = [
  'configmaps',
  'cronjobs',
  'deployments',
  'events',
  'ingresses',
  'jobs',
  'namespaces',
  'nodes',
  'pods',
  'secrets',
  'services',
  'statefulsets',
]
/**
 * Listed for kubectl itself and again in subcommands, since kubectl reads it in both places:
 * kubectl -n test get pods means the same as kubectl get pods -n test.
 */
const NAMESPACE = option('-n --namespace', 'In this namespace', TEXT)
/**
 * For apply and delete, where the file can stand in place of a kind and a name: kubectl delete -f
 * app.yml.
 */
const MANIFEST = option('-f --filename', 'Read this file', 'file')
const OUTPUT = option('-o --output', 'Print in this form', ['json', 'yaml', 'wide', 'name'])
/**
 * Picks resources by label instead of by name in get, describe and delete, as in kubectl get pods
 * -l app=web.
 */
const SELECTOR = option('-l --selector', 'Only with these labels', TEXT)
/**
 * Matters when a pod holds more than one container; exec and logs list it.
 */
const CONTAINER = option('-c --container', 'This container of the pod', TEXT)

/**
 * docker and podman point to the very same object, so an edit to DOCKER changes both, and a
 * difference between them needs a separate spec. This level is not wrapped in specMap because
 * COMMANDS spreads it into one object and wraps the whole. In that spread later tables win, so a
 * docker key in the file, network or system table would replace this one.
 */
export const CONTAINER_SPECS: CommandSpecs = {
  docker: DOCKER,
  podman: DOCKER,
  kubectl: {
    description: 'Control a cluster',
    options: [
      NAMESPACE,
      option('--context', 'Use this cluster', TEXT),
      option('--kubeconfig', 'Read this configuration', 'file'),
    ],
    subcommands: specMap({
      apply: { description: 'Make the cluster match a file', options: [MANIFEST, NAMESPACE] },
      config: { description: 'Change the configuration' },
      delete: { description: 'Delete resources', args: KINDS, rest: TEXT, options: [MANIFEST, NAMESPACE, SELECTOR] },
      describe: { description: 'Show all about a resource', args: KINDS, rest: TEXT, options: [NAMESPACE, SELECTOR] },
      edit: { description: 'Edit a resource', args: KINDS, rest: TEXT, options: [NAMESPACE] },
      exec: { description: 'Run a command in a pod', options: [...INTERACTIVE.slice(0, 1), CONTAINER, NAMESPACE] },
      get: {
        description: 'List resources',
        args: KINDS,
        rest: TEXT,
        options: [
          option('-A --all-namespaces', 'In every namespace'),
          option('-w --watch', 'Go on with changes'),
          OUTPUT,
          SELECTOR,
          NAMESPACE,
        ],
      },
      logs: {
        description: 'Show the output of a pod',
        options: [FOLLOW, CONTAINER, NAMESPACE, option('--tail', 'Only the last lines', TEXT)],
      },
      'port-forward': { description: 'Reach a port of a pod', options: [NAMESPACE] },
      rollout: {
        description: 'Manage the steps of an update',
        subcommands: specMap({
          history: { description: 'Show earlier versions' },
          restart: { description: 'Start all pods anew' },
          status: { description: 'Wait for its end' },
          undo: { description: 'Go back to the version before' },
        }),
      },
      scale: { description: 'Change how many run', options: [option('--replicas', 'So many', TEXT), NAMESPACE] },
      top: { description: 'Show what is used', args: ['nodes', 'pods'] },
    }),
  },
}
