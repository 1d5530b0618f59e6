// An S3 bucket in memory that takes as long to answer as one in the cloud: the tests' server slows down with each object.
import http from 'node:http';

const sleep = (ms) => new Promise((resolve) => setTimeout(resolve, ms));

export async function startBucket(latency) {
  const objects = new Map();
  let changes = 0;

  const list = (query) => {
    const prefix = query.get('prefix') ?? '', after = query.get('continuation-token') ?? query.get('start-after') ?? '';
    const folders = new Set(), found = [];
    const keys = [...objects.keys()].filter((key) => key.startsWith(prefix) && key > after).sort();
    for (const key of keys) {
      const end = query.get('delimiter') ? key.indexOf('/', prefix.length) : -1;
      if (end >= 0) folders.add(key.slice(0, end + 1));
      else if (found.push(key) > 1000) break;
    }
    const next = found.length > 1000 && found.splice(1000) ? found.at(-1) : undefined;
    const describe = (key) => {
      const { body, etag, modified } = objects.get(key);
      return `<Contents><Key>${key}</Key><Size>${body.length}</Size><ETag>${etag}</ETag>` +
        `<LastModified>${modified.toISOString()}</LastModified></Contents>`;
    };
    return `<ListBucketResult>${found.map(describe).join('')}` +
      [...folders].map((name) => `<CommonPrefixes><Prefix>${name}</Prefix></CommonPrefixes>`).join('') +
      `<IsTruncated>${next !== undefined}</IsTruncated>` +
      `${next ? `<NextContinuationToken>${next}</NextContinuationToken>` : ''}</ListBucketResult>`;
  };

  // [status, headers, body]
  const answer = ({ method, url, headers }, body) => {
    const { pathname, searchParams } = new URL(url, 'http://bucket');
    const key = decodeURIComponent(pathname).replace(/^\/bucket\/?/, ''), object = objects.get(key);
    if (!key) return [200, {}, list(searchParams)];
    if (method === 'PUT' && headers['if-none-match'] && object) return [412];
    if (method === 'PUT') {
      objects.set(key, { body, etag: `"${++changes}"`, modified: new Date() });
      return [200, { etag: `"${changes}"` }];
    }
    if (!object) return [404];
    if (method === 'DELETE') return objects.delete(key) && [204];
    const size = object.body.length, about = { etag: object.etag, 'last-modified': object.modified.toUTCString() };
    const range = /bytes=(\d+)-(\d+)/.exec(headers.range);
    if (method === 'HEAD' || !range) return [200, { ...about, 'content-length': size }, object.body];
    const begin = Number(range[1]), end = Math.min(Number(range[2]) + 1, size);
    const part = { 'content-length': end - begin, 'content-range': `bytes ${begin}-${end - 1}/${size}` };
    return [206, { ...about, ...part }, object.body.subarray(begin, end)];
  };

  const server = http.createServer(async (request, response) => {
    const parts = [];
    for await (const part of request) parts.push(part);
    const half = () => sleep(latency * (0.3 + 0.4 * Math.random()));
    await half();
    const [status, headers, body] = answer(request, Buffer.concat(parts));
    await half();
    response.writeHead(status, headers).end(request.method === 'HEAD' ? undefined : body);
  });
  await new Promise((resolve) => server.listen(0, '127.0.0.1', resolve));
  const options = {
    aws_access_key_id: 'a', aws_secret_access_key: 'b', aws_region: 'us-east-1', allow_http: 'true',
    aws_endpoint: `http://127.0.0.1:${server.address().port}`,
  };
  return { uri: 's3://bucket/some/place', options: Object.entries(options) };
}
